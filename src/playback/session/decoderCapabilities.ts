import { asRecord } from '#/core/values/records';
import { nativeModules } from '#/platform/device/nativeModules';

/** What the choice of an engine needs to know of the device's own decoders. */
export interface DecoderCapabilities {
  truehd: boolean;
  dtsHd: boolean;
  /** Dolby Vision profile 7 can be turned into 8.1 while it plays. */
  canConvertP7: boolean;
}

let capabilities: DecoderCapabilities = { truehd: false, dtsHd: false, canConvertP7: false };

/** All false until the device has answered. */
export const decoderCapabilities = (): DecoderCapabilities => capabilities;

/** A device that can't tell counts as one that can't decode, and the second engine plays such files. */
const ask = async (probe: () => unknown) => asRecord(await (async () => probe())().catch(() => undefined));

export async function initAudioDecoderCapabilities(device = nativeModules.KinzoDolbyVision): Promise<void> {
  const { truehd, dtsHd } = await ask(() => device?.getAudioDecoderCapabilities?.());
  capabilities = { ...capabilities, truehd: !!truehd, dtsHd: !!dtsHd };
}

export async function initDvConversionCapabilities(device = nativeModules.KinzoDolbyVision): Promise<void> {
  const { canConvertP7 } = await ask(() => device?.getStatus?.());
  capabilities = { ...capabilities, canConvertP7: !!canConvertP7 };
}
