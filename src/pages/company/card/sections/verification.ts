/** How far the company or the person is checked, with the blocks that run the checks. */
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { row, section } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { isLocked, isPersonalCard, labelsOf, PROFILE_PATH, type ProfileColumn } from '#shared/company/card/paths';
import { verificationBlock } from '../../checks/company-block';
import { myIdentityCard } from '../../checks/own-card';
import { labelled } from '../../parts';
import { accountHolderCard } from '../../register';
import type { CardContext } from '../context';

export function verification(context: CardContext): HTMLElement {
  return isPersonalCard(context.view.card) ? idCheck(context) : companyCheck(context);
}

/**
 * Words are chosen in order: the chip for “verified”, the caller's words for “pending” if it gave
 * any, the status itself with spaces for underscores, then the words for none. So “pending” reads
 * “Being checked” on an ID check but stays “pending” on a company, and `in_review` becomes “in
 * review”.
 */
function statusLine(status: string | null, words: { verified: string; none: string; pending?: string }): HTMLElement {
  const plain = (status === 'pending' && words.pending) || status?.replaceAll('_', ' ');
  const value: Content = status === 'verified' ? chip(words.verified, 'ok') : plain || muted(words.none);
  return labelled('Status', row({}, value));
}

/**
 * The check block is made at the first paint and kept by `once`, so a repaint doesn't disturb a
 * check under way. The UID handed to it is the one known at that time.
 */
function idCheck({ view, once }: CardContext): HTMLElement {
  const { status, verified_at: at } = view.card.verification;
  const subtitle =
    status === 'verified'
      ? 'Your full name, date of birth and nationality are kept as your ID states them. Tolvik corrects them if they are wrong.'
      : 'Once your ID check passes, your full name, date of birth and nationality lock as your ID states them. It is done once — a company that needs it asks you to share it.';
  return section(
    { title: 'ID check', subtitle },
    statusLine(status, { verified: 'ID checked', pending: 'Being checked', none: 'Not checked yet' }),
    at && labelled('On', dayWord(at)),
    once('own check', () => myIdentityCard(view.uid ? [view.uid] : [])),
  );
}

function companyCheck(context: CardContext): HTMLElement {
  const { mcId, view, once, signal } = context;
  const { status, source, verified_at: at } = view.card.verification;
  // The names of the locked fields as one phrase. With nothing locked it is empty, and the
  // subtitle tells what will be locked later instead.
  const locked = labelsOf(view.card.locked, view.card).join(', ');
  const subtitle = locked
    ? `Read-only, from the register: ${locked}. Tolvik corrects them if the register is wrong.`
    : 'Once the company is verified, its legal name, number, incorporation date and registered address are kept as the register states them.';
  // Reads `context.view` and not the `view` taken out above: the register block is made once and
  // outlives this paint, so it would otherwise go on asking about an old card.
  const lockedField = (field: ProfileColumn) => isLocked(context.view.card, PROFILE_PATH[field]);
  return section(
    { title: 'Verification', subtitle },
    statusLine(status, { verified: 'Verified', none: 'Not verified yet' }),
    source && labelled('By', source === 'didit' ? 'Didit (company register)' : source),
    at && labelled('On', dayWord(at)),
    once('register', () => accountHolderCard(mcId, { registerOnly: true, lockedField, signal })),
    once('company check', () => verificationBlock(mcId)),
  );
}
