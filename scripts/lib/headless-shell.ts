import { findTool } from '#host/os/tools';

/** Debian's build of Chromium without windows of its own. It draws the same pages, and starts in half the time. */
export const HEADLESS_SHELL = 'chromium-headless-shell';

/** The variables with which an app uses it. Where it is missing, or windows are to be seen, they change nothing. */
export function inHeadlessShell(): Record<string, string> {
  const { HEADED, THISTLECOMB_BROWSER: chosen } = process.env;
  const shell = HEADED || chosen ? null : findTool(HEADLESS_SHELL);
  return shell ? { THISTLECOMB_BROWSER: shell } : {};
}
