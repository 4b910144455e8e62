/** What the host and its script inside one of the app's pages say to each other. */

/** The function through which the page's script reaches the host. The script takes it out of the page's sight. */
export const POST_BINDING = '__hostPost';
/** The `Symbol.for` key under which the script keeps its `PageEnd` in the global scope. */
export const PAGE_END_KEY = 'host.page-end';

/** An item of the application menu as the page draws it. One without `id` is a separator. */
export interface MenuEntry {
  id?: number;
  label?: string;
  shortcut?: string;
  /** The browser or the system acts on the shortcut, so the page must let it pass. */
  native?: boolean;
}

export interface MenuSection {
  label: string;
  entries: MenuEntry[];
}

export interface PageBoot {
  origin: string;
  greeting: string;
  menu: MenuSection[];
  isMac: boolean;
}

/** Each message is its kind, a colon and a text. */
export type PageMessageKind = 'bridge' | 'new-window' | 'menu' | 'focus' | 'files';

export interface PageEnd {
  /** Keeps a part of a long message until `deliver` brings its end under the same number. */
  hold(number: number, part: string): void;
  deliver(end: string, number?: number): void;
  setMenu(menu: MenuSection[]): void;
  /** A file of the batch whose paths the page asked for; null past the last. */
  fileAt(batch: string, index: number): File | null;
  setPaths(batch: string, paths: string[]): void;
}
