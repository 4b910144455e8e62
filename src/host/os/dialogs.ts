import type { Dialogs } from '../host';
import { macosDialogs } from './macos-dialogs';
import { type Desktop, findTool } from './tools';
import { zenityDialogs } from './zenity-dialogs';

/** The system's own dialogs, or null where it has no tool for them. */
export function systemDialogs(desktop: Desktop): Dialogs | null {
  if (desktop === 'macos') return macosDialogs;
  return findTool('zenity') ? zenityDialogs : null;
}
