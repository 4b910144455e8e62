/*
 * Opens provisioning orders as the people who deal with them. A stop names no order id but gives a
 * test, and `openOrder` finds the first order that passes it in the list from the bridge. `order`
 * ends on the order itself, while `sheet` goes on to press buttons until a dialog shows. The tests
 * thus tie each stop to what the demo's orders hold.
 */
import type { OrderListRow } from '#core/provisioning/orders/lists';
import type { AppWindow } from '#testing/window/app';
import { companyId } from '#testing/window/demo';
import { openProvisioning } from '#testing/window/provisioning';
import type { Stop } from '#testing/window/tour';

/**
 * Returns `unknown` so that a test may hand back a field as it is: `find` takes any truthy value
 * as a match, such as a set `approved_move`.
 */
type IsWanted = (order: OrderListRow) => unknown;

async function openOrder(app: AppWindow, isWanted: IsWanted): Promise<void> {
  const mcId = await companyId(app, 'aurelia');
  // Awaited before the orders are read, so the list is asked for after the sync has run.
  await app.bridge.syncLogNow(null);
  const order = (await app.bridge.provOrders(mcId)).find(isWanted)?.order;
  // A change to the demo's data thus stops the tour with a clear message instead of opening
  // provisioning without an order.
  if (!order) throw new Error('The demo has no such order.');
  await openProvisioning(app, { params: { order } });
}

/**
 * Makes a test out of a state. Without `dept` any department passes; `inState('received',
 * 'galley')` needs both to match.
 */
const inState =
  (state: string, dept?: string): IsWanted =>
  (order) =>
    order.state === state && (!dept || order.dept === dept);

function order(name: string, as: Stop['as'], isWanted: IsWanted): Stop {
  return { name, as, go: (app) => openOrder(app, isWanted) };
}

/** Opens the order, and then a sheet by its buttons. */
function sheet(name: string, as: Stop['as'], isWanted: IsWanted, ...presses: string[]): Stop {
  return {
    name,
    as,
    async go(app) {
      await openOrder(app, isWanted);
      for (const press of presses) {
        // A press may name a button or an item of a menu: in 'supplier-reply', 'More' is a button
        // and the next name is looked for under both roles.
        const control = app.page
          .getByRole('button', { name: press })
          .or(app.page.getByRole('menuitem', { name: press }));
        // `first` keeps the click valid when the two roles together match more than one element.
        await control.first().click();
      }
      // The presses have to end in a dialog, or the stop fails here.
      await app.page.getByRole('dialog').waitFor();
    },
  };
}

/**
 * Picks the order by what it is for, not by its state, so the label has to match the demo's text
 * to the letter, curly apostrophe included.
 */
const isCellar: IsWanted = (row) => row.for?.label === 'The owner’s cellar';
/**
 * Both parts are needed: other orders may share the funding or the department.
 */
const isForTheCharter: IsWanted = (row) => row.funding === 'apa' && row.dept === 'galley';
const isSpare: IsWanted = (row) => row.for?.label === 'Generator 1 service';

export const stops: Stop[] = [
  order('draft', 'chef', inState('draft')),
  order('decision', 'captain', isCellar),
  order('waiting', 'crew', isCellar),
  order('quotes', 'engineer', inState('quoting')),
  order('sent-back', 'engineer', (row) => row.review?.state === 'returned'),
  order('with-a-move', 'captain', (row) => row.approved_move),
  order('short', 'chef', inState('received', 'galley')),
  order('part-received', 'crew', inState('part_received')),
  order('spare-from-abroad', 'engineer', isSpare),
  order('from-the-advance', 'chef', isForTheCharter),
  {
    name: 'allergies',
    as: 'chef',
    async go(app) {
      await openOrder(app, isForTheCharter);
      // Brings the lines into view, as the order opens at its top.
      await app.page.getByRole('table', { name: 'Lines' }).evaluate((table) => table.scrollIntoView());
    },
  },
  order('delivery-today', 'captain', (row) => row.status_facts.arrives_at),
  order('billed', 'manager', inState('billed')),
  order('rejected', 'crew', inState('rejected')),
  sheet('share', 'captain', (row) => row.status_facts.arrives_at, 'Share…'),
  sheet('mark-as-sent', 'captain', (row) => row.status_facts.arrives_at, 'Share…', 'Mark as sent…'),
  sheet('supplier-reply', 'captain', (row) => row.status_facts.arrives_at, 'More', 'The supplier replied'),
  sheet('send-back', 'captain', isCellar, 'Send back…'),
  sheet('reject', 'captain', isCellar, 'Reject…'),
  sheet('ask-for-quotes', 'engineer', inState('quoting'), 'More', 'Ask more suppliers…'),
  sheet('choose-a-quote', 'engineer', inState('quoting'), 'Choose this quote'),
];
