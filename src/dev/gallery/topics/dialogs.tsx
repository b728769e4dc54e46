import { useState } from 'react';
import { Text } from 'react-native';
import { ChoiceButton } from '#/ui/dialogs/ChoiceButton';
import { type DialogRequest, useDialog } from '#/ui/dialogs/DialogProvider';
import { KinzoActionSheet } from '#/ui/dialogs/KinzoActionSheet';
import { KinzoDropdown } from '#/ui/dialogs/KinzoDropdown';
import { KinzoOptionSheet } from '#/ui/dialogs/KinzoOptionSheet';
import { Bookmark, Captions, Info, Play, Share2, SlidersHorizontal, Trash2 } from '#/ui/icons/icons';
import { useThemeColors } from '#/ui/theme/useThemedStyles';
import { Examples, Section } from '../Section';

const requests: Record<string, DialogRequest> = {
  Notice: { title: 'Saved', message: 'The list is on this device and on your account.' },
  Question: {
    title: 'Remove from library?',
    message: 'Its progress stays in your history.',
    destructive: true,
    actions: [{ label: 'Cancel' }, { label: 'Remove', destructive: true }],
  },
  'Three answers': {
    title: 'Where to go on?',
    icon: Play,
    actions: [{ label: 'Not now' }, { label: 'From 12:40' }, { label: 'From the beginning' }],
  },
  'Long message': { title: 'What changed', message: 'A line of the story, and then another one. '.repeat(60) },
};

const genres = ['Action', 'Comedy', 'Drama', 'Science Fiction'].map((label) => ({ id: label, label, group: 'Films' }));
const shows = ['Anime', 'Crime', 'Reality'].map((label) => ({ id: label, label, group: 'Series' }));

const subtitleStyles = [
  { id: 'plain', label: 'Plain', description: 'White letters with a thin outline', section: 'Simple', value: '100 %' },
  { id: 'shadow', label: 'Shadow', description: 'Softer, for bright pictures', section: 'Simple', icon: Captions },
  { id: 'box', label: 'Box', description: 'On a dark plate that is always readable', section: 'Strong' },
  { id: 'own', label: 'Your own', section: 'Strong', icon: SlidersHorizontal, value: '3 changes' },
];

export default function Dialogs() {
  const { showDialog } = useDialog();
  const { textSecondary } = useThemeColors();
  const [open, setOpen] = useState<'actions' | 'options'>();
  const [genre, setGenre] = useState('Comedy');
  const [look, setLook] = useState('plain');
  const [done, setDone] = useState('nothing yet');
  const action = (label: string) => ({ label, onPress: () => setDone(label) });
  const [cancel, ...results] = requests['Three answers']!.actions!;
  const next = { ...requests['Three answers']!, actions: [cancel!, ...results.map(({ label }) => action(label))] };
  const first = {
    title: 'Go on?',
    icon: Play,
    actions: [cancel!, { label: 'Go on', onPress: () => showDialog(next) }],
  };

  return (
    <>
      <Text style={{ color: textSecondary }}>{`Last chosen: ${done}`}</Text>
      <Section title="Dialogs">
        {Object.entries(requests).map(([name, request]) => (
          <ChoiceButton key={name} kind="action" label={name} onPress={() => showDialog(request)} />
        ))}
        <ChoiceButton kind="action" label="One after another" onPress={() => showDialog(first)} />
      </Section>
      <Section title="Sheets">
        <ChoiceButton kind="action" label="Actions" onPress={() => setOpen('actions')} />
        <ChoiceButton kind="action" label="Options" onPress={() => setOpen('options')} />
      </Section>
      <Section title="Dropdowns">
        <Examples>
          <KinzoDropdown
            options={[...genres, ...shows]}
            selectedId={genre}
            onSelect={setGenre}
            icon={SlidersHorizontal}
          />
          <KinzoDropdown options={genres} selectedId={genre} onSelect={setGenre} compact style={{ maxWidth: 108 }} />
          <KinzoDropdown options={[]} selectedId={undefined} onSelect={setGenre} />
        </Examples>
      </Section>
      <KinzoActionSheet
        visible={open === 'actions'}
        onClose={() => setOpen(undefined)}
        title="The Long Way Home"
        subtitle="2024 · 1 h 52 min"
        actions={[
          { ...action('Play'), icon: Play },
          { ...action('Add to library'), icon: Bookmark },
          { ...action('Share'), icon: Share2 },
          { ...action('Details'), icon: Info },
          { ...action('Remove from history'), icon: Trash2, destructive: true },
        ]}
      />
      <KinzoOptionSheet
        visible={open === 'options'}
        onClose={() => setOpen(undefined)}
        title="Subtitle style"
        subtitle="For films and series"
        options={subtitleStyles}
        selectedId={look}
        onSelect={setLook}
      />
    </>
  );
}
