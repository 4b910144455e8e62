/** How a screen opens a company's tab without knowing the router. */
import type { RouteParams } from './index';

/** Answers whether it handled the screen key. */
type ShellNavigator = (key: string, mcId: number, params: RouteParams) => boolean;

let shellNavigator: ShellNavigator | null = null;

export function setShellNavigator(navigator: ShellNavigator): void {
  shellNavigator = navigator;
}

export function hasShell(): boolean {
  return shellNavigator !== null;
}

/** False tells the caller to show the screen some other way, as a rule in a sheet. */
export function openInShell(key: string, mcId: number, params: RouteParams = {}): boolean {
  try {
    return shellNavigator?.(key, mcId, params) ?? false;
  } catch {
    return false;
  }
}
