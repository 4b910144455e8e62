// Page storage only holds preferences and what is half written, so a page that cannot use it goes on without.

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

/** Takes away what a person has kept for themselves: its keys name them. */
export function forgetStored(personUid: string): void {
  try {
    for (const key of Object.keys(localStorage)) if (key.includes(personUid)) localStorage.removeItem(key);
  } catch {
    // Nothing is kept.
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
