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

/** What somebody who has left was still writing, and the viewer goes on with: for their own department, or for the yacht. */
export function isTakenOver(body: OrderBody, viewer: Viewer): boolean {
  const isTheirs = viewer.heirOf.includes(authorOf(body) ?? '') && (runsTheYacht(viewer) || viewer.dept === body.dept);
  return isTheirs && allowsStep(body, 'edit') && !awaitsApproval(body);
}

/** An order that names no author is everybody's. */
export function isAuthor(body: OrderBody, viewer: Viewer): boolean {
  const author = authorOf(body);
  return author === null || author === bareUid(viewer.uid) || isTakenOver(body, viewer);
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
