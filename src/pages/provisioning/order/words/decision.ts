/** Who decides about an order, and what follows from it. */

import { firstName } from '#pages/budget/words/people';
import { SERVICE_NAME } from '#shared/addresses';
import { bareUid } from '#shared/provisioning/ids';
import { awaitsApproval, isAboveApproval } from '#shared/provisioning/order/states';
import { capitalize, joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { shortNote, waitsFor } from '../../orders/words';
import { jobOf } from '../../words/order';
import { nameOf } from '../../words/people';
import type { OrderDetail, WordsContext } from './context';

/**
 * Each part is worked out on its own and is null when there is nothing to say, so a caller has to
 * test them one by one.
 */
interface DecisionWords {
  check: { label: string; level: string; note: string } | null;
  who: string | null;
  /** What it costs to bring the goods on board. */
  landed: string | null;
  send: string | null;
  /** For whoever only looks on. */
  waiting: { title: string; text: string } | null;
}

/** Of the approver whom an order needs: by name if that is the captain, or whoever submitted it. */
function approverName({ answer: { approver, order }, people }: OrderDetail): string | null {
  // The author's name may be unknown. The result is then null, as for other needs, and both
  // callers put general words in its place.
  if (approver?.needs === 'self') return nameOf(people, order.submitted?.by);
  if (approver?.needs !== 'captain') return null;
  // People with a `standing` or without a name are passed over. If several captains remain, the
  // first one listed is taken.
  return (
    Object.values(people).find(({ role, name, standing }) => role === 'captain' && name && !standing)?.name ?? null
  );
}

function neededWords(needs: string): string {
  return needs === 'self' ? 'its author' : waitsFor(needs);
}

/**
 * Null when no approver is given. Otherwise the approver's rule follows "You", a known name, or
 * the general words for the need, in that order of preference.
 */
function whoWords(page: OrderDetail, deciding: boolean): string | null {
  const { approver } = page.answer;
  if (!approver) return null;
  return joinPresent([
    deciding ? 'You' : (approverName(page) ?? capitalize(neededWords(approver.needs))),
    approver.rule,
  ]);
}

function sendWords({ answer, people }: OrderDetail): string | null {
  const { order, supplier, send_on_approve } = answer;
  if (order.state !== 'submitted') return null;
  // Either gap leaves the sending to a person, and `why` tells which: with the setting on and no
  // address it reads "on, but no e-mail address…", with the setting off just "off", whether or not
  // an address is known.
  if (!send_on_approve || !supplier?.email) {
    const why = send_on_approve ? 'on, but no e-mail address of the supplier is known' : 'off';
    return `Send as soon as it is approved: ${why} · ${nameOf(people, order.submitted?.by) ?? 'its author'} sends it.`;
  }
  const how = `Send as soon as it is approved: on · by e-mail with the PDF to ${supplier.email}.`;
  return order.kind === 'parts' ? `${how} Parts orders have no WhatsApp text.` : how;
}

function waitingWords(page: OrderDetail, { me }: WordsContext): DecisionWords['waiting'] {
  const { order, approver, readiness } = page.answer;
  const { people } = page;
  const isSubmitter = bareUid(order.submitted?.by) === bareUid(me);
  // Nothing is waited for once the order has left the approval stage, so this comes before any
  // wording is chosen.
  if (!awaitsApproval(order) || !approver) return null;
  if (approver.needs === 'self' && isSubmitter) {
    // An author who can decide is not shown as waiting for themselves. One who cannot yet is told
    // that the budget is looked at first.
    if (approver.can_decide) return null;
    return {
      title: 'Approved at once if the budget has room for it',
      text: `${SERVICE_NAME} looks as soon as it has the order. If there is no room, the captain decides.`,
    };
  }
  const name = approverName(page);
  // One approval already given turns the need into "a second approver". A name that was found
  // still goes before these words in the title.
  const needed = approver.approved_by.length > 0 ? 'a second approver' : neededWords(approver.needs);
  // What its supplier has already is not rejected any more.
  const verdicts = isAboveApproval(order)
    ? 'approves it or sends it back to you'
    : 'approves it, sends it back to you or rejects it';
  // The verdicts speak of "you" as the author, so any other reader gets the neutral "decides it".
  const then = isSubmitter ? verdicts : 'decides it';
  const label = order.for?.label;
  const approvedBy = approver.approved_by.map((person) => nameOf(people, person) ?? 'somebody');
  const by = readiness?.approve_by && `approve by ${dayLong(readiness.approve_by)}`;
  // The job is added only when there is also a day to approve by. A label alone adds nothing, and
  // a day alone stands without a job.
  const forJob = by && label ? `${by} for the ${jobOf(label)}` : by;
  return {
    title: `Waiting for ${name ?? needed}`,
    text:
      approvedBy.length > 0
        ? `Approved by ${approvedBy.join(' and ')}. It goes ahead once a second person has approved it.`
        : `${joinPresent([`${name ? firstName(name) : capitalize(needed)} ${then}`, forJob])}.`,
  };
}

/** `deciding` says that the signed-in person may approve. */
export function decisionWords(page: OrderDetail, context: WordsContext, deciding: boolean): DecisionWords {
  const { check, landed } = page.answer;
  // The check is copied with its note shortened, so the one in the page's answer stays as it was
  // read.
  return {
    check: check && { ...check, note: shortNote(check) },
    who: whoWords(page, deciding),
    landed: landed?.words ?? null,
    send: sendWords(page),
    waiting: deciding ? null : waitingWords(page, context),
  };
}
