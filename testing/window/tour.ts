import type { Page } from '@playwright/test';
import type { DemoPersonName } from '#sandbox/demo/people';
import type { AppWindow } from './app';

/** One picture of the tour. Each file of `e2e/tour/` exports its feature's `stops`. */
export interface Stop {
  name: string;
  /**
   * Leads from the freshly loaded main page to the screen, and waits until that has drawn. A stop in another window
   * answers that window's page.
   */
  go(app: AppWindow): Promise<Page | undefined> | Promise<void>;
  /** Whose demo it is; the manager's unless given. */
  as?: DemoPersonName;
  /** Visited on a computer where nobody has signed in. */
  signedOut?: boolean;
  /** Variables for an app of this stop's own. */
  env?: Record<string, string>;
  /** For a document that is longer than the window. */
  fullPage?: boolean;
}
