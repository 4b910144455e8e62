/** The Structure tab: whom a company owns and manages, and who owns and manages it. */
import { Building2 } from 'lucide';
import type { NetworkRecord } from '#core/sharing/records/local';
import { avatar, iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import type { Surface } from '#pages/kit/surfaces';
import { muted, strong } from '#pages/kit/text';
import type { MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { isCompanyRow } from '#pages/navigation/routes/roster';
import { SERVICE_NAME } from '#shared/addresses';
import { LINK_KINDS, type Link, type LinkKind } from '#shared/company/relations';
import { isOneOf } from '#shared/values';
import { KIND_LABEL } from '../kind/words';
import { addButton, mountRecordScreen, type RecordScreen, recordRow } from '../record-parts';
import { type LinkForm, renderForm } from './form';
import {
  type Company,
  type HeldLink,
  linksHeldBy,
  pointingHere,
  roleLabel,
  type Structure,
  share,
  structureOf,
} from './model';

/**
 * Keyed by the kind of link. The first four texts serve the card that can be edited, reverse and
 * nobody the read-only one, and doing completes the sentence that asks about removal.
 */
const WORDS = {
  owns: {
    title: 'Owns',
    subtitle: 'Companies this one owns, with its share',
    add: '+ Add an owned company',
    none: 'Nothing yet — add the companies this one owns (for a holding: its vessel-owning companies).',
    doing: 'owning',
    reverse: 'Owned by',
    nobody: 'No owner among the companies on this Mac.',
  },
  manages: {
    title: 'Manages',
    subtitle: 'Companies or vessels this one manages, with the roles',
    add: '+ Add a managed company',
    none: 'Nothing yet — add the vessels or companies this one manages.',
    doing: 'managing',
    reverse: 'Managed by',
    nobody: 'No manager among the companies on this Mac.',
  },
};

type Screen = RecordScreen<LinkForm>;

/**
 * The three reads run side by side, and one that fails counts as an empty list, so the page is
 * drawn with what did arrive. Without the profiles, for instance, companies merely show "type not
 * set".
 */
async function load(mcId: number): Promise<Structure<NetworkRecord>> {
  const [roster, profiles, records] = await Promise.all([
    bridge.listManagedClients().catch(() => []),
    bridge.accountProfilesAll().catch(() => []),
    bridge.recordsListAll('relation').catch(() => []),
  ]);
  // An empty UID becomes null, so it reads as having none. The kind comes from the profile with
  // the same client id and is null where there is no profile.
  const companies = roster.filter(isCompanyRow).map(({ id, label, tolvik_uid }) => ({
    id,
    label,
    uid: tolvik_uid || null,
    kind: profiles.find(({ managedClientId }) => managedClientId === id)?.entityType ?? null,
  }));
  return structureOf(mcId, companies, records);
}

/**
 * The visible title is just the company's name, so the spoken label adds what the button does with
 * it. The module decides which page of that company opens.
 */
function companyCell({ id, label, kind }: Company, module: string, spoken: string) {
  return {
    start: avatar(label, { square: true }),
    title: linkButton(label, () => navigate({ mcId: id, module }), { attributes: { 'aria-label': spoken } }),
    subtitle: kind ? KIND_LABEL[kind] : 'type not set',
  };
}

/**
 * A company that is not listed has no page to open, so its title is plain text. The first eight
 * characters of the UID are enough to tell it by in a narrow row.
 */
function targetCell({ target, toLabel, toUid }: HeldLink) {
  if (target) return companyCell(target, 'dashboard', `Open ${target.label}`);
  return {
    start: iconTile(Building2),
    title: toLabel ?? 'Unnamed company',
    subtitle: `not on this Mac · ${toUid ? `UID ${toUid.slice(0, 8)}…` : 'no Tolvik UID'}`,
  };
}

/** The share or the roles; null for a management without roles. */
function terms({ kind, shareBp, roles }: Link): HTMLElement | null {
  if (kind === 'owns') return el('span', { class: 'k-amount' }, strong(share(shareBp)));
  return roles.length > 0 ? row({ gap: 1 }, ...roles.map((key) => chip(roleLabel(key)))) : null;
}

/**
 * One link as a row with its edit and remove actions. The target's present label comes before the
 * one saved in the link, so a renamed company appears under its new name.
 */
function rowFor(screen: Screen, { mcId, companies }: Structure, link: HeldLink<NetworkRecord>): HTMLElement {
  const { kind, stored } = link;
  const name = link.target?.label ?? link.toLabel ?? 'this company';
  const holder = companies.find(({ id }) => id === mcId)?.label || 'This company';
  return recordRow(screen, {
    ...targetCell(link),
    stored,
    name,
    facts: terms(link) ?? muted('no role set'),
    // Opening the form just records the kind and the record; section then finds the matching row
    // and draws the form in its place.
    onEdit: () => screen.open({ kind, recordId: stored.recordId }),
    removal: {
      title: 'Remove this link?',
      message: `${holder} will no longer be shown as ${WORDS[kind].doing} ${name}. The companies themselves do not change.`,
      failed: 'Could not remove the link',
    },
  });
}

/**
 * One card for the links that this company holds of one kind. Both cards share the screen's single
 * form, so each first asks whether that form is its own.
 */
function section(screen: Screen, structure: Structure<NetworkRecord>, kind: LinkKind): HTMLElement {
  const { title, subtitle, add, none } = WORDS[kind];
  const form = screen.form?.kind === kind ? screen.form : null;
  // Must be compared with null strictly: with no form open the value is undefined, and a looser
  // test would show an empty form on both cards.
  const isAdding = form?.recordId === null;
  const rows = linksHeldBy(structure, structure.mcId, kind).map((link) =>
    link.stored.recordId === form?.recordId
      ? renderForm(screen, structure, kind, link)
      : rowFor(screen, structure, link),
  );
  // The add button goes while its own form is open, but stays while an existing link is edited.
  const actions = !isAdding && addButton(screen, add, { kind, recordId: null });
  // An open form already fills the card, so the hint about having nothing waits until there is
  // neither a row nor a form.
  const empty = rows.length === 0 && !form && el('p', { class: 'cr-none' }, none);
  return card(
    { title, subtitle, actions, flush: true },
    list(isAdding && renderForm(screen, structure, kind, null), rows, empty),
  );
}

/**
 * Links that other companies hold towards this one. They are stored with their holder, so a row
 * has no actions here and its title leads to the holder's own Structure page instead.
 */
function reverse(structure: Structure, kind: LinkKind): HTMLElement {
  const rows = pointingHere(structure, kind).map(({ holder, link }) =>
    listRow({
      ...companyCell(holder, 'structure', `Open the structure of ${holder.label}`),
      end: [terms(link), muted('read-only')],
    }),
  );
  return card(
    { title: WORDS[kind].reverse, subtitle: 'Set on the other company’s Structure', flush: true },
    list(rows.length > 0 ? rows : el('p', { class: 'cr-none' }, WORDS[kind].nobody)),
  );
}

/**
 * The editable cards come first for both kinds, then the read-only ones in the same order.
 */
function draw(structure: Structure<NetworkRecord>, screen: Screen): Content {
  return stack(
    { gap: 4, class: 'cr-page' },
    LINK_KINDS.map((kind) => section(screen, structure, kind)),
    LINK_KINDS.map((kind) => reverse(structure, kind)),
  );
}

export function mountStructure(surface: Surface, { mcId, signal }: MountContext): Promise<void> {
  surface.setTitle('Structure', null, `Who this company owns and manages · synced to ${SERVICE_NAME}`);
  return mountRecordScreen(surface, {
    mcId,
    signal,
    // Wrapped in a function so that the records can be read afresh, always for the company of this
    // mount.
    load: () => load(mcId),
    draw,
    // Of any company, since its links may point here.
    concerns: (_changed, kind) => isOneOf(kind, ['relation', 'account_profile', '*']),
  });
}
