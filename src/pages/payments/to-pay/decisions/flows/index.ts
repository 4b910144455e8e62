/** What each button beside a bill starts. */
import { detailModel } from '../models/detail';
import type { ActId } from '../models/detail/acts';
import { billIn, liveView, type Screen } from '../screen/state';
import { approveFlow, askFlow, fillInFlow, mailFlow, rejectFlow } from './decide';
import { chooserFlow, linkTo } from './links';
import { alreadyPaidFlow, payFlow } from './pay';

/** What is pressed while another step is under way follows it, if the bill still asks for it then. */
export function startAct(screen: Screen, id: string, act: ActId): unknown {
  // The bill is looked up by id in the current view rather than kept from the press, so one that
  // has left the view starts nothing.
  const live = liveView(screen);
  const bill = live && billIn(live, id);
  if (!bill) return;
  if (screen.busy) {
    // There is one waiting place, so a later press replaces an earlier one. When its turn comes,
    // the act runs only if the same bill is still selected, and it passes all the checks here
    // again.
    screen.next = () => screen.selected === id && startAct(screen, id, act);
    return;
  }
  const { seat } = live;
  // The acts are worked out anew from the bill and the seat, so an act that has since been
  // withdrawn or disabled does not start.
  if (!detailModel(bill, seat).acts.some((each) => each.id === act && !each.disabled)) return;
  const { order, apa } = bill;
  switch (act) {
    case 'accept':
    case 'discard':
      return mailFlow(screen, bill, act);
    case 'fill-in':
      return fillInFlow(screen, bill);
    case 'approve':
      return approveFlow(screen, bill, seat);
    case 'reject':
      return rejectFlow(screen, bill);
    case 'ask':
      return askFlow(screen, bill, seat);
    case 'already-paid':
      return alreadyPaidFlow(screen, bill);
    case 'pay':
      return payFlow(screen, bill, live);
    case 'confirm-link':
      // Without an order on the bill nothing is linked.
      return order && linkTo(screen, bill, order.order, `Linked to ${order.number ?? 'its order'}`);
    case 'no-order':
      return linkTo(screen, bill, null, 'Not from an order — the bill counts on its own line when it is approved');
    case 'another-order':
      return chooserFlow(screen, bill, seat);
    case 'apa':
      return apa && screen.open('provisioning', { view: 'charter', period: apa.period });
  }
}
