// What the page and the companion tell each other about downloads.

/**
 * The page knows the folder of downloads under this name, whatever it is called on the computer: what the page has
 * written down about its files stays true when the user moves the folder.
 */
export const DOWNLOADS_NAME = '/downloads';

export interface TransferOrder {
  /** A new order takes the place of an older one with the same id. */
  id: string;
  /** Tells the orders of one id apart, so that a late word about an older one is no word about this one. */
  ticket: string;
  url: string;
  headers: Record<string, string>;
  /** Where the file goes, as the page names places among the downloads. */
  path: string;
  /** The page's own notes, handed back with the transfer. */
  notes: Record<string, string>;
  /** An address that answers with JSON wherever the internet can be reached. */
  networkCheck?: string;
  /** It waits for "resume". */
  isHeld?: boolean;
}

type TransferState = 'PENDING' | 'RUNNING' | 'PAUSED' | 'DONE' | 'FAILED';

export interface TransferFailure {
  text: string;
  /** An HTTP status, or one of `TRANSFER_CODES`. */
  code?: number;
}

/** Codes of failures that have no HTTP status, the same ones that phones use. */
export const TRANSFER_CODES = { file: 1001, redirects: 1005, noSpace: 1006, noDevice: 1007 } as const;

export interface TransferReport {
  id: string;
  ticket: string;
  /** "PENDING" until the host has answered. */
  state: TransferState;
  /** The network leads nowhere, or to its login page; the transfer goes on by itself once that is over. */
  isOffline?: boolean;
  received: number;
  /** 0 while nobody knows. */
  total: number;
  path: string;
  notes: Record<string, string>;
  failure?: TransferFailure;
}

export interface TransferCommand {
  id: string;
  ticket: string;
  /**
   * "forget" ends a transfer and takes it off the list; what an unfinished one has brought stays for the next order of
   * its id. "stop" deletes all but a whole file.
   */
  command: 'pause' | 'resume' | 'stop' | 'forget';
}
