/*
 * Lists the stops for the home that each role sees, most of them scrolled to one named part.
 * `home` and `setUp` both end in `show`, which opens the home and brings the part into view;
 * `setUp` signs in by itself first, because its stops begin signed out. Stops that must press
 * something or wait for other words have a `go` of their own.
 */
import { DEMO_PEOPLE, type DemoPersonName } from '#sandbox/demo/people';
import type { AppWindow } from '#testing/window/app';
import { press } from '#testing/window/controls';
import { openTab, signInToDemo } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/** Scrolls to the part that bears the name, once the home has drawn. */
async function show(app: AppWindow, part: string): Promise<void> {
  await openTab(app, { company: null });
  // The name goes into a quoted CSS attribute, so it must match the label exactly and hold no
  // double quote. Evaluating waits for the element to be there, and fails if two elements match.
  await app.page.locator(`.rh-page [aria-label="${part}"]`).evaluate((element) => element.scrollIntoView());
}

function home(name: string, as: DemoPersonName, part: string): Stop {
  return { name, as, go: (app) => show(app, part) };
}

/** On a new computer, which has read no bank yet. */
function setUp(name: string, as: DemoPersonName, part: string): Stop {
  return {
    name,
    signedOut: true,
    env: {},
    async go(app) {
      // Signing in comes first, since the stop starts signed out and `show` needs a person whose
      // home it can open.
      await signInToDemo(app, as);
      await show(app, part);
    },
  };
}

export const stops: Stop[] = [
  home('owner', 'owner', 'Decide'),
  home('owner-compare', 'owner', 'Cash by company'),
  {
    name: 'owner-letter',
    as: 'owner',
    async go(app) {
      await openTab(app, { company: null });
      await app.page.getByRole('button', { name: /as a one-page letter/ }).click();
      await app.page.getByRole('article').waitFor();
    },
  },
  home('today', 'operator', 'Your day'),
  home('today-pay', 'operator', 'To pay'),
  {
    name: 'today-list',
    as: 'operator',
    async go(app) {
      await show(app, 'Where the fleet is');
      await app.page.getByRole('radio', { name: 'List' }).click();
    },
  },
  {
    name: 'fleet',
    as: 'manager',
    async go(app) {
      await openTab(app, { company: null });
      await app.page.getByText('To pay across the fleet').waitFor();
    },
  },
  home('fleet-needs', 'manager', 'Needs someone today'),
  {
    name: 'fleet-assign',
    as: 'manager',
    async go(app) {
      await show(app, 'Needs someone today');
      await press(app.page, 'Assign');
    },
  },
  home('fleet-glance', 'manager', 'The fleet at a glance'),
  home('close', 'accountant', 'A question'),
  {
    name: 'step-up',
    as: 'admin',
    async go(app) {
      await openTab(app, { company: null });
      // Setting the time to zero makes the last second factor of each of this person's devices as
      // old as can be. The home is already open by then, so it is the refresh below that makes the
      // app meet the change and show the paused sync.
      for (const device of app.sandbox.network.devices.of(DEMO_PEOPLE.admin)) device.twoFactorAt = 0;
      await app.bridge.companiesRefresh();
      await app.page.getByRole('status', { name: 'Sync paused' }).waitFor();
    },
  },
  setUp('today-set-up', 'operator', 'Getting set up'),
  setUp('fleet-set-up', 'manager', 'Getting the fleet set up'),
];
