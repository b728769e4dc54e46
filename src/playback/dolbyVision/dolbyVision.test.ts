import { expect, test } from 'vitest';
import { dvCapabilitiesLabel, dvDecisionLabel } from './dolbyVisionLabels';
import { hevcRangeCondition, needsDvConversion } from './dolbyVisionRules';

const all = (value: boolean) => ({
  displayDv: value,
  displayHdr10: value,
  displayHdr10Plus: value,
  codecHasDvDecoder: value,
  supportsProfile7: value,
  canConvertP7: value,
});

test.each([
  [{ ...all(false), decision: 'STRIP_AND_TONEMAP' }, 'SDR only (no DV decoder)', 'Stripped: display caps unknown'],
  [
    { ...all(true), decision: 'NATIVE' },
    'DV · HDR10 · HDR10+ (P7-capable DV decoder · P7→DV8.1 ready)',
    'Native: display + decoder support DV; Profiles 7 and 8 as HDR10',
  ],
  [
    { ...all(true), canConvertP7: undefined, capabilitiesLabel: 'Own words', decision: 'STRIP_TO_HDR10' },
    'Own words',
    'Stripped to HDR10: no DV display',
  ],
  [{ decision: 'NATIVE' }, '', ''],
])('describes the device from its status: %j', (status, capabilities, decision) => {
  expect([dvCapabilitiesLabel(status), dvDecisionLabel(status)]).toEqual([capabilities, decision]);
});

test('a server converts profile 5 only for a device without the decoder', () => {
  const streams = [{ Type: 'Audio' }, { Type: 'Video', DvProfile: 5 }];
  expect([needsDvConversion(streams, false), needsDvConversion(streams, true)]).toEqual([true, false]);
  expect(needsDvConversion([{ Type: 'Video', DvProfile: 8, VideoRangeType: 'DOVIWithHDR10' }], false)).toBe(false);
  expect([true, false].map((has) => hevcRangeCondition(has).Value.split('|').includes('DOVI'))).toEqual([true, false]);
});
