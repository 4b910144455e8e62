/** What the screens that only show the service's own figures have in common: who is looking, the head, and the acts. */
import { RotateCw } from 'lucide';
import { accessFor, effectiveAbilities } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, fill } from '#pages/kit/el';
import { setHeadRefreshNote } from '#pages/kit/refresh-note';
import type { ActDecl, ScreenRecord } from '#pages/kit/screens/blocks';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { toneOf } from '#pages/kit/tone';
import { region } from '#pages/navigation/frame';
import { nobodyIs } from '#shared/company/people';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { norm } from '../words/people';

export type Viewer = Awaited<ReturnType<typeof viewerOf>>;

/** Whoever manages the company leaves the jobs to those on board. Without a captain there, they fall to the manager. */
export function keepsJobs(role: string | null, abilities: readonly string[], people: readonly { role: string }[]) {
  const isManager = isOneOf(role, ['manager', 'owner']);
  return abilities.includes('maint.edit') && (!isManager || nobodyIs({ people }, 'captain'));
}

/** One of the maker's administrators, passing through, reads documents but keeps nothing. */
export async function viewerOf(mcId: number) {
  const access = accessFor(mcId);
  const role = access?.role ?? null;
  const granted = access ? effectiveAbilities(access) : [];
  const abilities = access?.via === 'godmode' ? [] : granted;
  const [session, people] = await Promise.all([
    bridge.sessionStatus().catch(() => null),
    bridge.provPeople(mcId).catch(() => []),
  ]);
  const me = session?.person;
  return {
    name: me?.name || people.find(({ uid }) => me && norm(uid) === norm(me.uid))?.name || '',
    role,
    keepsJobs: keepsJobs(role, abilities, people),
    managesSuppliers: abilities.includes('prov.manage'),
    admin: abilities.includes('people.admin'),
    seesPay: granted.includes('payroll.read'),
    docs: granted.includes('docs.read'),
    captain: people.find((person) => person.role === 'captain')?.name ?? null,
  };
}

/** The window's head has a refresh button of its own, and says beside it how fresh the figures are. */
export function header(
  surface: Surface,
  screen: ScreenRecord,
  read: string,
  refresh: () => unknown,
  extra: Child[] = [],
): void {
  const isWindow = surface.kind === 'window';
  const base = isWindow && region('tc-crumb').textContent.split(' › ')[0];
  surface.setTitle(screen.title);
  surface.setHeader?.({
    label: joinPresent([base, ...(screen.crumbs ?? [])], ' › '),
    chips: screen.chips?.map(({ text, tone }) => chip(text, toneOf(tone))),
  });
  if (isWindow) setHeadRefreshNote(read || null);
  const own = !isWindow && [muted(read), button('Refresh', { icon: RotateCw, onClick: refresh })];
  fill(surface.actions, extra, own);
}

/** An act among the head's buttons. */
export function actButton({ id, label, primary, disabled, hint }: ActDecl, on: (id: string) => unknown): HTMLElement {
  return button(label, {
    kind: primary ? 'primary' : undefined,
    disabled,
    title: disabled ? hint : undefined,
    attributes: { 'data-act': id },
    onClick: () => on(id),
  });
}

/** "line:qz:rec:…" is the act "line" with an id that has colons of its own. */
export function splitAct(act: string): [kind: string, id: string] {
  const [kind = '', ...id] = act.split(':');
  return [kind, id.join(':')];
}
