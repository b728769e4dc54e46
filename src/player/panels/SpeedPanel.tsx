import { t } from '#/i18n/messages';
import { Clock } from '#/ui/icons/icons';
import { PlayerSidePanel } from './PlayerSidePanel';

const PLAYBACK_SPEEDS = [0.5, 0.75, 1, 1.25, 1.5, 2];

function describe(rate: number): string {
  if (rate === 1) return t('Normal speed');
  return rate < 1 ? t('Slower playback') : t('Faster playback');
}

interface SpeedPanelProps {
  visible: boolean;
  rate: number;
  onSelect: (rate: number) => void;
  onClose: () => void;
}

export function SpeedPanel({ visible, rate, onSelect, onClose }: SpeedPanelProps) {
  return (
    <PlayerSidePanel
      visible={visible}
      onClose={onClose}
      title={t('Playback Speed')}
      options={PLAYBACK_SPEEDS.map((speed) => ({
        id: String(speed),
        label: `${speed}x`,
        description: describe(speed),
        icon: Clock,
      }))}
      selectedId={String(rate)}
      onSelect={(id) => {
        onSelect(Number(id));
        onClose();
      }}
    />
  );
}
