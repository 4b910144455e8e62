/** Who sees what of an order. Until it is submitted, it is its author's own. */
import { isOneOf } from '#shared/values';
import { bareUid } from '../ids';
import type { OrderBody, Viewer } from '../records';
import { allowsStep, awaitsApproval, UNSUBMITTED } from './states';

export function authorOf(body: OrderBody): string | null {
  return bareUid(body.submitted?.by || body.made?.by || body.by) || null;
}

function runsTheYacht({ role }: Viewer): boolean {
  return isOneOf(role, ['captain', 'manager']);
}

/** Its author has left, and the viewer goes on with it: for their own department, or for the yacht. */
function isInherited(body: OrderBody, viewer: Viewer): boolean {
  return viewer.heirOf.includes(authorOf(body) ?? '') && (runsTheYacht(viewer) || viewer.dept === body.dept);
}

/** What somebody who has left was still writing. */
export function isTakenOver(body: OrderBody, viewer: Viewer): boolean {
  return isInherited(body, viewer) && allowsStep(body, 'edit') && !awaitsApproval(body);
}

/** An order that names no author is everybody's. */
export function isAuthor(body: OrderBody, viewer: Viewer): boolean {
  const author = authorOf(body);
  return author === null || author === bareUid(viewer.uid) || isTakenOver(body, viewer);
}

/** What the viewer has to do about an order of theirs: only its author changes one that came back, or sends it by hand. */
export function authorsTurn(body: OrderBody, viewer: Viewer): 'send' | 'change' | null {
  const author = authorOf(body);
  const isOwn = author !== null && (author === bareUid(viewer.uid) || isInherited(body, viewer));
  if (!isOwn || awaitsApproval(body)) return null;
  if (body.state === 'approved') return 'send';
  return body.state === 'submitted' ? 'change' : null;
}

export function listedFor(body: OrderBody, viewer: Viewer): boolean {
  if (viewer.elevated || !isOneOf(body.state, UNSUBMITTED) || isAuthor(body, viewer)) return true;
  return body.state === 'quoting' && runsTheYacht(viewer);
}

export function draftAccess(body: OrderBody, viewer: Viewer): 'author' | 'read_only' | null {
  if (isAuthor(body, viewer)) return 'author';
  return viewer.elevated || (runsTheYacht(viewer) && viewer.abilities.includes('prov.manage')) ? 'read_only' : null;
}

export function readsBudget({ elevated, abilities }: Viewer): boolean {
  return elevated || abilities.includes('budget.read');
}

export function seesEveryDepartment(viewer: Viewer): boolean {
  return readsBudget(viewer) || viewer.abilities.includes('prov.manage') || viewer.abilities.includes('txn.read');
}

/** The guests' health is for those who feed them, and never for the maker. */
export function mayReadAllergens({ elevated, abilities, dept }: Viewer): boolean {
  return !elevated && (abilities.includes('prov.prefs') || isOneOf(dept, ['galley', 'interior']));
}
