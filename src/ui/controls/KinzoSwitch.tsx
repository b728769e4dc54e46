import { Switch } from 'react-native';
import { useThemeColors } from '../theme/useThemedStyles';

interface KinzoSwitchProps {
  label: string;
  value: boolean;
  onChange: (isOn: boolean) => void;
  disabled?: boolean;
}

export function KinzoSwitch({ label, value, onChange, disabled = false }: KinzoSwitchProps) {
  const { primary, buttonSlate } = useThemeColors();
  return (
    <Switch
      aria-label={label}
      value={value}
      disabled={disabled}
      onValueChange={onChange}
      thumbColor="#fff"
      trackColor={{ true: primary, false: buttonSlate }}
      style={disabled && disabledStyle}
    />
  );
}

const disabledStyle = { opacity: 0.45 };
