import type { NativeModules } from './nativeModules';

type DolbyVision = NonNullable<NativeModules['KinzoDolbyVision']>;

const decodes = (type: string) => typeof MediaSource !== 'undefined' && MediaSource.isTypeSupported(type);
const decodesVideo = (codec: string) => decodes(`video/mp4; codecs="${codec}"`);
const decodesAudio = (codec: string) => decodes(`audio/mp4; codecs="${codec}"`);

/** What this browser can decode and this screen can show. Browsers can't detect HDR10+ and Dolby Vision screens. */
export const decoders: DolbyVision = {
  async getStatus() {
    const displayHdr10 = matchMedia('(dynamic-range: high)').matches;
    const codecHasDvDecoder = decodesVideo('dvh1.08.07') || decodesVideo('dvh1.05.07');
    const keepsHdr10 = displayHdr10 && decodesVideo('hvc1.2.4.L153.B0');
    return {
      displayDv: false,
      displayHdr10,
      displayHdr10Plus: false,
      codecHasDvDecoder,
      supportsProfile7: decodesVideo('dvhe.07.06'),
      canConvertP7: false,
      bridgeReady: false,
      decision: keepsHdr10 ? 'STRIP_TO_HDR10' : 'STRIP_AND_TONEMAP',
    };
  },
  async getAudioDecoderCapabilities() {
    return {
      ffmpegAvailable: false,
      truehd: decodesAudio('mlpa'),
      dts: decodesAudio('dtsc'),
      dtsHd: decodesAudio('dtsh'),
    };
  },
};
