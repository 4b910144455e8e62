// Page storage only holds preferences, so a page that cannot use it goes on with the defaults.

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeStored(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch {
    // The preference then lasts as long as this page.
  }
}

/** The JSON kept under a key, or null when there is none or it is broken. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? 'null');
  } catch {
    return null;
  }
}
