import { type ReactNode, useState } from 'react';
import { KinzoOptionSheet, type SheetOption } from './KinzoOptionSheet';

interface ChoiceSheetProps<Id extends string> {
  title: string;
  subtitle?: string;
  options: readonly (SheetOption & { id: Id })[];
  selectedId: string;
  onChoose: (id: Id) => void;
  /** Renders the row that opens the sheet. */
  children: (open: () => void) => ReactNode;
}

/** A sheet of options with the row that opens it. Closes after a choice. */
export function ChoiceSheet<Id extends string>({ onChoose, children, ...sheet }: ChoiceSheetProps<Id>) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      {children(() => setOpen(true))}
      <KinzoOptionSheet
        {...sheet}
        visible={isOpen}
        onSelect={(id) => {
          onChoose(id as Id);
          setOpen(false);
        }}
        onClose={() => setOpen(false)}
      />
    </>
  );
}
