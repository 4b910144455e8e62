/** What the screens that only show the service's own figures have in common: who is looking, the head, and the words. */
import { accessFor, effectiveAbilities } from '#pages/account/identity';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { fill } from '#pages/kit/el';
import type { ScreenRecord } from '#pages/kit/screens/blocks';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { toneOf } from '#pages/kit/tone';
import { region } from '#pages/navigation/frame';
import { joinPresent } from '#shared/text';

export type Viewer = Awaited<ReturnType<typeof viewerOf>>;

export async function viewerOf(mcId: number) {
  const access = accessFor(mcId);
  const role = access?.role ?? null;
  const abilities = access && access.via !== 'godmode' ? effectiveAbilities(access) : [];
  const people = await bridge.provPeople(mcId).catch(() => []);
  return {
    role,
    keepsJobs: abilities.includes('maint.edit') && role !== 'manager' && role !== 'owner',
    managesSuppliers: abilities.includes('prov.manage'),
    captain: people.find((person) => person.role === 'captain')?.name ?? null,
  };
}

/** The window's head has a refresh button of its own. */
export function header(surface: Surface, screen: ScreenRecord, read: string, refresh: () => unknown): void {
  const isWindow = surface.kind === 'window';
  const base = isWindow && region('tc-crumb').textContent.split(' › ')[0];
  surface.setTitle(screen.title);
  surface.setHeader?.({
    label: joinPresent([base, ...(screen.crumbs ?? [])], ' › '),
    chips: screen.chips?.map(({ text, tone }) => chip(text, toneOf(tone))),
  });
  fill(surface.actions, muted(read), !isWindow && button('Refresh', { size: 'small', onClick: refresh }));
}
