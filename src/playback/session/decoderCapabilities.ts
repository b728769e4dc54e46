import { asRecord } from '#/core/values/records';
import { nativeModules } from '#/platform/device/nativeModules';

export interface DecoderCapabilities {
  truehd: boolean;
  dtsHd: boolean;
  /** Whether Dolby Vision profile 7 can be converted to 8.1 during playback. */
  canConvertP7: boolean;
}

let capabilities: DecoderCapabilities = { truehd: false, dtsHd: false, canConvertP7: false };

/** All false until the device has responded. */
export const decoderCapabilities = (): DecoderCapabilities => capabilities;

/** If `probe` fails, the device counts as having none of the decoders, so mpv plays the files that need them. */
const ask = async (probe: () => unknown) => asRecord(await (async () => probe())().catch(() => undefined));

export async function initAudioDecoderCapabilities(device = nativeModules.KinzoDolbyVision): Promise<void> {
  const { truehd, dtsHd } = await ask(() => device?.getAudioDecoderCapabilities?.());
  capabilities = { ...capabilities, truehd: !!truehd, dtsHd: !!dtsHd };
}

export async function initDvConversionCapabilities(device = nativeModules.KinzoDolbyVision): Promise<void> {
  const { canConvertP7 } = await ask(() => device?.getStatus?.());
  capabilities = { ...capabilities, canConvertP7: !!canConvertP7 };
}
