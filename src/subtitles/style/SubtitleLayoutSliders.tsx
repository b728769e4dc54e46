import {
  formatSubtitlePercent,
  SUBTITLE_POSITION_RANGE,
  SUBTITLE_SIZE_RANGE,
  type SubtitleLayout,
  subtitleSizeSliderMin,
} from '#/core/settings/values/subtitleStyle';
import { t } from '#/i18n/messages';
import { SubtitleSlider } from './SubtitleSlider';
import { EMPTY_SUBTITLE_DRAFT, type SubtitleDraftStore, useSubtitleDraft } from './subtitleDraft';

interface SubtitleLayoutSlidersProps {
  store: SubtitleDraftStore;
  /** The stored layout. */
  layout: SubtitleLayout;
  onSave: (layout: SubtitleLayout) => void;
  dense?: boolean;
}

export function SubtitleLayoutSliders({ store, layout, onSave, dense }: SubtitleLayoutSlidersProps) {
  const shown = useSubtitleDraft(store).layout ?? layout;
  const endDraft = () => store.setState(EMPTY_SUBTITLE_DRAFT);
  const slider = (field: keyof SubtitleLayout, active: 'size' | 'position') => ({
    dense,
    format: formatSubtitlePercent,
    value: shown[field],
    onChange: (value: number) => store.setState({ layout: { ...layout, [field]: value }, active }),
    onCancel: endDraft,
    onCommit: (value: number) => {
      onSave({ ...layout, [field]: value });
      endDraft();
    },
  });
  return (
    <>
      <SubtitleSlider
        label={t('Size')}
        // `min` depends on the stored size, not on the dragged one, which would shift the slider's scale during a drag.
        range={{ ...SUBTITLE_SIZE_RANGE, min: subtitleSizeSliderMin(layout.sizePercent) }}
        {...slider('sizePercent', 'size')}
      />
      <SubtitleSlider
        label={t('Height above bottom')}
        range={SUBTITLE_POSITION_RANGE}
        {...slider('positionPercent', 'position')}
      />
    </>
  );
}
