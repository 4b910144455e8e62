import { perRun } from '#core/base/lifecycle';
import type { DownloadedUpdate } from './client';

interface UpdaterRun {
  /** From the asking until the feed has nothing new, the download ends or an error comes. */
  checking: boolean;
  /** Not stored: after a restart only another check finds the update again. */
  pending: DownloadedUpdate | null;
  installing: boolean;
  /** Whether this stretch of being below the minimum version has had its warning. */
  warned: boolean;
}

export const updaterRun = perRun(
  (): UpdaterRun => ({ checking: false, pending: null, installing: false, warned: false }),
);
