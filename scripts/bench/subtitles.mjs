import { bundleScript } from './shared/bundleScript.mjs';

const MODULES = {
  formats: 'samples/subtitles/formats.ts',
  fixtures: 'tests/support/subtitleFixtures.ts',
  files: 'src/subtitles/files/subtitleDownload.ts',
  slices: 'src/subtitles/slicedWork.ts',
  reference: 'src/subtitles/sync/syncReference.ts',
  aligner: 'src/subtitles/sync/alignSubtitles.ts',
};

/**
 * Runs in the page, before the CPU is slowed down. Creates the subtitle files. The benchmark aligns `inputs.film` with
 * the video. It was made for another frame rate and another cut, which is the slowest case.
 */
function makeInputs() {
  const { formats, fixtures } = globalThis;
  const encode = (text) => new TextEncoder().encode(text);
  const spoken = (count) =>
    fixtures.dialogue(count).map((cue) => ({ ...cue, text: `<i>${cue.text}</i> était là,\\Nand said no more.` }));
  const video = spoken(2000);
  const mistimed = fixtures.retimed(video, (seconds, index) => seconds * 0.96 + (index < 900 ? 2 : 30));
  const large = formats.toSrt(spoken(56_000));
  globalThis.inputs = {
    times: fixtures.cueTimesOf(video),
    film: encode(formats.toSrt(mistimed)),
    srt: encode(large).slice(0, 5_000_000),
    ass: encode(formats.toAss(spoken(56_000), [])).slice(0, 5_000_000),
    zip: formats.toZip('film.srt', large.slice(0, 4_950_000)),
  };
}

/** Runs in the page. Returns the total time and the longest slice, during which nothing else could run. */
async function measure([input, aligns]) {
  const { inputs, files, slices, reference, aligner } = globalThis;
  function* work() {
    const { cues } = yield* files.readSubtitleFile(inputs[input], 'fre');
    if (cues.length < 2000) throw new Error(`Only ${cues.length} cues were read`);
    if (!aligns) return;
    const { ref, tgt } = reference.buildSyncInputs(inputs.times, cues);
    const result = yield* aligner.alignSubtitles(ref, tgt);
    if (!result.apply) throw new Error(`Not aligned: ${result.reason}`);
    reference.applySyncToCues(cues, result);
  }
  return (await slices.runInSlices(work())).stats;
}

const CASES = [
  ['Reading and aligning 2,000 cues', 'film', true],
  ['Reading 5 MB of SRT', 'srt'],
  ['Reading 5 MB of ASS', 'ass'],
  ['Reading 5 MB of SRT from a zip', 'zip'],
];

export default async ({ browser }) => {
  const page = await browser.newPage();
  for (const [name, file] of Object.entries(MODULES))
    await page.addScriptTag({ content: await bundleScript(file, name) });
  await page.evaluate(makeInputs);
  await (await page.context().newCDPSession(page)).send('Emulation.setCPUThrottlingRate', { rate: 4 });
  const rows = [];
  for (const [name, ...request] of CASES) {
    const { ms, maxSliceMs } = await page.evaluate(measure, request);
    rows.push([`${name}, CPU slowed 4 times`, ms, 'ms'], ['  longest piece of work', maxSliceMs, 'ms']);
  }
  await page.close();
  return rows;
};
