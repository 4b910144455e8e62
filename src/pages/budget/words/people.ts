/** The people of a budget, as its sentences name them. */
import { firstNameOf } from '#pages/kit/format';
import { say0250 } from '#shared/budget/words/screen-formats';
import { bareUid } from '#shared/provisioning/ids';
import type { BudgetContext, YearContext } from '../frame/context';

type People = Pick<BudgetContext, 'people'>;

/** The form in which person ids are compared. */
export const norm = bareUid;

/** Whether this is the signed-in person. */
export function isMe({ st }: { st: { me: string | null } }, personId: string | null | undefined): boolean {
  return Boolean(st.me) && norm(personId) === norm(st.me);
}

export function firstName(name: string): string {
  return firstNameOf(name) ?? '';
}

export function personName({ people }: People, personId: string | null | undefined): string | null {
  return people[norm(personId)]?.name || null;
}

/** Who proposed the plan, as everybody may who edits it. */
export function proposerOf({ people, report }: Pick<YearContext, 'people' | 'report'>): string {
  const { proposed } = report.plan;
  return personName({ people }, proposed?.by) ?? proposed?.by_label ?? 'the captain';
}

export function proposerRole({ people, report }: Pick<YearContext, 'people' | 'report'>): string {
  return people[norm(report.plan.proposed?.by)]?.role ?? 'captain';
}

/** Over what the proposal says to the owner. */
export function noteTitle(ctx: Pick<YearContext, 'people' | 'report' | 'st'>): string {
  return isMe(ctx, ctx.report.plan.proposed?.by) ? 'Your note' : `The ${proposerRole(ctx)}’s note`;
}

/** The captain and the manager, whom the owner's requests reach. */
export function readersOf({ people }: People): { name: string; role: string }[] {
  return Object.values(people).flatMap(({ name, role }) =>
    name && (role === 'captain' || role === 'manager') ? { name, role } : [],
  );
}

/** "the captain and the manager", or the one that there is. */
export function readerRoles(ctx: People, link: 'and' | 'or' = 'and'): string {
  const roles = readersOf(ctx).map(({ role }) => role);
  const known = ['captain', 'manager'].filter((role) => roles.length === 0 || roles.includes(role));
  return known.map((role) => `the ${role}`).join(` ${link} `);
}

export function nameInRole({ people }: People, role: string): string | null {
  return Object.values(people).find((person) => person.role === role && person.name)?.name ?? null;
}

export function captainName(ctx: People): string | null {
  return nameInRole(ctx, 'captain');
}

/** The first name, or the `full` one; "the owner" until it is known. */
export function ownerName(ctx: People, full = false): string {
  const name = nameInRole(ctx, 'owner');
  if (!name) return 'the owner';
  return full ? name : firstName(name);
}

/** "Budget 2027 · waiting for Helena" */
export function waitingTitle(ctx: People, fiscalYear: number): string {
  return say0250('proposed.banner', { fiscal_year: fiscalYear, name: ownerName(ctx) });
}
