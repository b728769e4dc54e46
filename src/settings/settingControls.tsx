import { type ReactNode, useState } from 'react';
import type { ProfileSettings } from '#/core/settings/profileSettings';
import { useSettings } from '#/core/settings/SettingsProvider';
import { ChoiceSheet } from '#/ui/dialogs/ChoiceSheet';
import type { SheetOption } from '#/ui/dialogs/KinzoOptionSheet';
import { useRootNavigation } from '#/ui/navigation/routes';
import { Row, type RowProps, ToggleRow } from '#/ui/settingRows/Row';
import { SettingsModal } from '#/ui/settingRows/SettingsModal';

type SwitchName = {
  [Name in keyof ProfileSettings]-?: ProfileSettings[Name] extends boolean ? Name : never;
}[keyof ProfileSettings];

export function SettingToggle({ name, ...row }: RowProps & { name: SwitchName }) {
  const isOn = useSettings(({ settings }) => settings[name] === true);
  const updateSettings = useSettings((state) => state.updateSettings);
  return <ToggleRow {...row} value={isOn} onToggle={(value) => updateSettings({ [name]: value })} />;
}

export interface Choices<Id extends string> {
  title: string;
  subtitle?: string;
  options: readonly (SheetOption & { id: Id })[];
}

interface ChoiceRowProps<Id extends string> extends RowProps {
  choices: Choices<Id>;
  selectedId: string;
  onChoose: (id: Id) => void;
  /** Label for a stored value that isn't among the options. Defaults to the value itself. */
  unknownLabel?: string;
  /** The sheet opens only if this resolves to true while the screen is still in front. */
  mayOpen?: () => Promise<boolean>;
}

/** A row that shows one of several options and opens a sheet with all of them. */
export function ChoiceRow<Id extends string>(props: ChoiceRowProps<Id>) {
  const { choices, selectedId, onChoose, unknownLabel = selectedId, mayOpen, ...row } = props;
  const navigation = useRootNavigation();
  return (
    <ChoiceSheet {...choices} selectedId={selectedId} onChoose={onChoose}>
      {(open) => (
        <Row
          valueText={choices.options.find(({ id }) => id === selectedId)?.label ?? unknownLabel}
          {...row}
          onPress={() => (mayOpen ? void mayOpen().then((may) => may && navigation.isFocused() && open()) : open())}
        />
      )}
    </ChoiceSheet>
  );
}

interface ModalRowProps extends RowProps {
  /** For content that scrolls by itself. */
  ownScroll?: boolean;
  children: ReactNode;
}

/** A row that opens a picker or an editor under its own label. */
export function ModalRow({ children, ownScroll = false, ...row }: ModalRowProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <Row {...row} onPress={() => setOpen(true)} />
      <SettingsModal visible={isOpen} title={row.label} ownScroll={ownScroll} onClose={() => setOpen(false)}>
        {children}
      </SettingsModal>
    </>
  );
}
