/*
 * Tests updating from the check to the installer, with network, files, clock and native module
 * replaced by small fakes. The installation cases run the real download, resume and verification
 * code against a scripted list of answers and compare what is left: the file, whether the
 * installer ran and which reports were sent. The other tests cover the shared check, the dialog,
 * the prompt decision and the release notes.
 */
import { expect, test, vi } from 'vitest';
import { storage } from '#/core/storage';
import { HttpFailure } from '#/platform/http';
import { createPackageInstall } from './packageInstall';
import { getReleaseSections } from './releaseNotes';
import { createUpdateDialogStore } from './updateDialogStore';
import { decideUpdatePrompt, type UpdateInfo } from './updatePolicy';
import { createUpdateService } from './updateService';

interface Script {
  /** Status and body of each attempt. With status 200 and a body of less than 4 characters, the connection fails. */
  responses: [number, string][];
  /**
   * The expected digest handed to the installation. Left out, no digest is checked.
   */
  digest?: string;
  /**
   * The answer about the signer. Left out, the fake module has no `signerVerdict` method at all.
   */
  verdict?: string;
}

/** Runs timers of about a second at once, but never the timeout for a silent host. */
const clock = {
  now: () => 0,
  after(ms: number, run: () => void) {
    // Lets the waits between resumes and the dialog's delay pass immediately, while the 30 seconds
    // of the silence timer never run out.
    if (ms < 10_000) queueMicrotask(run);
    return () => {};
  },
};

async function runInstall({ responses, digest, verdict }: Script) {
  const seen = { file: '', installed: false, reports: [] as string[] };
  const install = createPackageInstall({
    clock,
    updateHost: undefined,
    report: ({ errorType }) => seen.reports.push(errorType.replace('update_', '')),
    async open({ url }) {
      // Each attempt uses up one answer, so the length of the list limits how many attempts a case
      // can make.
      const [status, body] = responses.shift()!;
      async function* chunks() {
        yield new TextEncoder().encode(body);
        if (status === 200 && body.length < 4) throw new HttpFailure('network', 'The answer broke off', 'reset');
      }
      // The range is the same for each answer, so a 206 fits only when exactly 2 bytes are on
      // disk. There is no length header, so a broken download shows only through the error thrown
      // by `chunks`.
      return { status, url, ip: '', headers: { 'content-range': 'bytes 2-3/4' }, chunks: chunks(), close() {} };
    },
    native: {
      KinzoDocuments: {
        folder: '/',
        makeFolder: async () => {},
        size: async () => seen.file.length,
        append: async (_path, bytes) => {
          seen.file += new TextDecoder().decode(bytes);
        },
        delete: async () => {
          seen.file = '';
        },
      },
      ApkInstaller: {
        install: async () => {
          seen.installed = true;
        },
        // The "digest" is the file's own content. The expected "ABCD" therefore matches "abcd"
        // only because case is ignored.
        sha256: async () => seen.file,
        ...(verdict && { signerVerdict: async () => verdict }),
      },
    },
  });
  // Rejections are swallowed, since each case is judged by the state in `seen`.
  await install('https://host.example/a.apk', undefined, digest).catch(() => {});
  return seen;
}

const WHOLE: [number, string] = [200, 'abcd'];
const HALF: [number, string] = [200, 'ab'];

// In "four drops", the first attempt and three resumes each end with "ab", so the fifth answer is
// never requested. The partial file remains, because only a failed verification deletes it. In
// "206 unasked", nothing is on disk yet, so the partial answer is refused without another try.
test.each<[string, Script, boolean, string, string[]]>([
  ['a resume', { responses: [HALF, [206, 'cd']], digest: 'ABCD' }, true, 'abcd', []],
  ['200 to a resume', { responses: [HALF, WHOLE], verdict: 'match' }, true, 'abcd', []],
  ['four drops', { responses: [HALF, HALF, HALF, HALF, WHOLE], digest: 'abcd' }, false, 'ab', ['download_failed']],
  ['an error page', { responses: [[404, 'gone']], verdict: 'match' }, false, '', ['download_failed']],
  ['206 unasked', { responses: [[206, 'cd']], verdict: 'match' }, false, '', ['download_failed']],
  ['a wrong digest', { responses: [WHOLE], digest: 'ffff', verdict: 'match' }, false, '', ['checksum_mismatch']],
  ['another signer', { responses: [WHOLE], digest: 'abcd', verdict: 'mismatch x' }, false, '', ['signer_mismatch']],
  [
    'a digest alone',
    { responses: [WHOLE], digest: 'abcd', verdict: 'unreadable' },
    true,
    'abcd',
    ['signer_unreadable'],
  ],
  ['no proof', { responses: [WHOLE], verdict: 'unreadable' }, false, '', ['signer_unreadable', 'unverified']],
  ['no check at all', { responses: [WHOLE] }, false, '', ['unverified']],
])('installing with %s', async (_name, script, installed, file, reports) => {
  expect(await runInstall(script)).toEqual({ installed, file, reports });
});

test('one check and one prompt at a time, and only a web address as download page', async () => {
  // `hasUpdate` is a text here, not a boolean, and must not count as an update.
  const http = vi.fn().mockResolvedValue({ status: 200, text: () => '{"data":{"hasUpdate":"true"}}' });
  const service = createUpdateService({ http, device: storage, installPackage: vi.fn(), downloadPage: 'javascript:x' });
  const [result] = await Promise.all([service.checkShared(), service.checkShared()]);
  expect(http).toHaveBeenCalledOnce();
  expect(result).toMatchObject({ info: { isUpdateAvailable: false } });
  expect(service.hasDownloadPage).toBe(false);
  service.tryOpenUpdatePrompt('app-startup');
  // Closing under another name must not free the prompt, so the next attempt to open it still
  // fails.
  service.closeUpdatePrompt('settings');
  expect(service.tryOpenUpdatePrompt('settings')).toBe(false);
});

test('the download starts automatically when the user returns with the permission', async () => {
  // Only the first call fails, with a text that `isPermissionFailure` recognises. The second
  // returns undefined, which counts as success.
  const install = vi.fn().mockRejectedValueOnce(new Error('needs REQUEST_INSTALL_PACKAGES'));
  const dialog = createUpdateDialogStore(install, clock);
  const info = { downloadUrl: 'https://host.example/a.apk' } as UpdateInfo;
  await dialog.start(info);
  expect(dialog.store.getState().phase).toBe('needs-permission');
  dialog.returned(info);
  // Polls, since `returned` starts the installation without giving back a promise.
  await expect.poll(() => dialog.store.getState().phase).toBe('installing');
});

// Comparing the versions as text would put 1.4.10 before 1.4.2 and wrongly keep it quiet. A blank
// version gives no prompt even if the update is forced.
test.each([
  ['1.4.2', false, 'quiet'],
  ['1.4.10', false, 'popup'],
  ['1.4.2', true, 'popup'],
  [' ', true, 'none'],
])('after 1.4.2 was dismissed, %s (forced: %s) is %s', (latestVersion, forceUpdate, decision) =>
  expect(decideUpdatePrompt({ isUpdateAvailable: true, latestVersion, forceUpdate }, '1.4.2')).toBe(decision),
);

test('release notes are sorted into sections by heading and tag', () => {
  // "Early" comes before any heading and so lands in the last section. "dropped" has no bullet to
  // join, "joined" reaches its bullet across the blank line, and "-none" lacks the space that
  // makes a bullet.
  const notes = '- Early\r\n## Bug Fixes\r\n  dropped\n- [ui] Kept\n\n  joined\n* [new][player] Faster\n-none';
  expect(getReleaseSections(notes).map(({ label, bullets }) => [label, ...bullets])).toEqual([
    ['New', 'Faster'],
    ['Fixed', 'Kept\njoined'],
    ['Other Changes', 'Early'],
  ]);
});
