// Messages between the page and the companion about downloads.

/**
 * The downloads folder's path in the page, whatever its real path. Paths that the page has stored stay valid when the
 * user moves the folder.
 */
export const DOWNLOADS_PATH = '/downloads';

export interface TransferRequest {
  /** A new request replaces an older one with the same id. */
  id: string;
  /** Distinguishes requests with the same id, so that late messages about an older one are ignored. */
  ticket: string;
  url: string;
  headers: Record<string, string>;
  /** Path of the file, beginning with `DOWNLOADS_PATH`. */
  path: string;
  /** The page's metadata, returned in every report. */
  notes: Record<string, string>;
  /** The file's size according to its source, if stated. A much smaller file is a clip. */
  declaredBytes?: number;
  /** URL that responds with JSON if the internet is reachable. Detects captive portals. */
  networkCheck?: string;
  /** Queues the transfer. It starts on "resume" or, while no page is open, after another one has ended. */
  isHeld?: boolean;
}

type TransferState = 'PENDING' | 'RUNNING' | 'PAUSED' | 'DONE' | 'FAILED';

export interface TransferFailure {
  text: string;
  /** An HTTP status, or one of `TRANSFER_CODES`. */
  code?: number;
}

/** Codes for failures without an HTTP status. The app's phone version uses the same ones. */
export const TRANSFER_CODES = { file: 1001, redirects: 1005, noSpace: 1006, noDevice: 1007 } as const;

export interface TransferReport {
  id: string;
  ticket: string;
  /** "PENDING" until the host has responded. */
  state: TransferState;
  /** The network is down or shows a login page. The transfer resumes by itself. */
  isOffline?: boolean;
  received: number;
  /** 0 if unknown. */
  total: number;
  path: string;
  notes: Record<string, string>;
  failure?: TransferFailure;
}

export interface TransferCommand {
  id: string;
  ticket: string;
  /**
   * "forget" removes a transfer from the reports, and keeps its partial file for the next request with the same id.
   * "stop" deletes that too, but never a finished file.
   */
  command: 'pause' | 'resume' | 'stop' | 'forget';
}
