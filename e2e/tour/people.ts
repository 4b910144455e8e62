/*
 * Shows the people, structure and assets tabs, with their dialogs. `openList` is the start for
 * stops that work on a person's row, and `menuStop` goes on from there through the row's context
 * menu. `recordStop` serves the tabs that need no row: it opens a place, waits for a text and may
 * press one button.
 */
import type { AppWindow } from '#testing/window/app';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/**
 * Gives a locator, not a found row, so it is looked up anew at each use and can serve both for
 * waiting and for clicking.
 */
const rowOf = ({ page }: AppWindow, name: string) => page.getByRole('row').filter({ hasText: name });

async function openList(app: AppWindow): Promise<void> {
  await openTab(app, { tab: 'people', params: { view: 'list' } });
  // One known person stands for the whole list having loaded.
  await rowOf(app, 'Callum Reid').waitFor();
}

async function openInvite(app: AppWindow): Promise<void> {
  await openList(app);
  await press(app.page, 'Invite someone');
}

function menuStop(name: string, person: string, item: string, shown: string): Stop {
  return {
    name,
    async go(app) {
      await openList(app);
      // The menu belongs to the right button; an ordinary click wouldn't ask for it.
      await rowOf(app, person).click({ button: 'right' });
      await app.page.getByRole('menuitem', { name: item }).click();
      // The text is sought inside the dialog, since the list behind it may hold the same words.
      await app.page.getByRole('dialog').getByText(shown).first().waitFor();
    },
  };
}

/**
 * `place` takes its type from `openTab`, so the two can't drift apart. `action` is pressed after
 * `shown` has appeared, and nothing is awaited after it: 'asset-form' waits for the car and then
 * presses its edit button.
 */
function recordStop(name: string, place: Parameters<typeof openTab>[1], shown: string, action?: string): Stop {
  return {
    name,
    async go(app) {
      await openTab(app, place);
      await app.page.getByText(shown).first().waitFor();
      if (action) await app.page.getByRole('button', { name: action }).click();
    },
  };
}

export const stops: Stop[] = [
  { name: 'list', go: openList },
  recordStop('departments', { tab: 'people' }, 'Head of department'),
  { name: 'invite', go: openInvite },
  {
    name: 'role-guide',
    async go(app) {
      await openInvite(app);
      await press(app.page, 'What each role can see and do');
    },
  },
  menuStop('card', 'Anton Zammit', 'Open person card', 'Boreas Marine Ltd'),
  menuStop('role', 'Sofia Marin', 'Change role', 'switches stay'),
  menuStop('switches', 'Callum Reid', 'Switches…', 'Captain default'),
  menuStop('move', 'Luka Peric', 'Move to…', 'History is kept'),
  recordStop('structure', { company: 'management', tab: 'structure' }, 'Calypso', 'Add an owned company'),
  recordStop('owned-by', { company: 'boreas', tab: 'structure' }, 'read-only'),
  recordStop('assets', { tab: 'assets' }, 'Crew car'),
  recordStop('asset-form', { tab: 'assets' }, 'Crew car', 'Edit Crew car'),
];
