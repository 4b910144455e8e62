/*
 * Keeps the chosen theme, works out whether it means light or dark, and writes both to the root
 * element as attributes. Starting up paints once and then follows the system's colour setting; a
 * new choice is stored and painted at once. The choice is held in a module variable that is filled
 * from storage when it is first read, so later reads do not go back to storage. Painting ends by
 * telling the listeners, who therefore find the attributes already set.
 */
import { listeners } from './listeners';
import { readStored, writeStored } from './storage';

/** "light" is shown to the person as Day and "dark" as Night. */
export type ResolvedTheme = 'light' | 'dark';
export type Theme = ResolvedTheme | 'system';

const STORAGE_KEY = 'quendrill.theme.v1';
const CHOSEN_KEY = 'quendrill.theme.chosen.v2';
const THEMES: readonly Theme[] = ['system', 'light', 'dark'];
const DARK_QUERY = '(prefers-color-scheme: dark)';

let current: Theme | undefined;
const themeListeners = listeners<[chosen: Theme, resolved: ResolvedTheme]>();

export const onThemeChange = themeListeners.add;

export function initTheme(): void {
  applyTheme();
  matchMedia(DARK_QUERY).addEventListener('change', () => {
    if (getTheme() === 'system') applyTheme();
  });
}

export function getTheme(): Theme {
  current ??= storedTheme();
  return current;
}

export function getResolvedTheme(): ResolvedTheme {
  const theme = getTheme();
  if (theme !== 'system') return theme;
  return matchMedia(DARK_QUERY).matches ? 'dark' : 'light';
}

export function setTheme(theme: Theme): void {
  current = theme;
  writeStored(STORAGE_KEY, theme);
  writeStored(CHOSEN_KEY, '1');
  applyTheme();
}

export function toggleNightDay(): void {
  setTheme(getResolvedTheme() === 'dark' ? 'light' : 'dark');
}

/** A stored theme counts only once the person has chosen one. */
function storedTheme(): Theme {
  const stored = readStored(CHOSEN_KEY) ? readStored(STORAGE_KEY) : null;
  return THEMES.find((theme) => theme === stored) ?? 'dark';
}

function applyTheme(): void {
  const chosen = getTheme();
  const resolved = getResolvedTheme();
  const root = document.documentElement;
  // For "system" the attribute is taken away, not set to that word; data-theme-resolved still says
  // light or dark.
  if (chosen === 'system') root.removeAttribute('data-theme');
  else root.setAttribute('data-theme', chosen);
  root.setAttribute('data-theme-resolved', resolved);
  themeListeners.tell(chosen, resolved);
}

export function reducedMotion(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches;
}
