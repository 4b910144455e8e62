/** The Company page of a company without a yacht page: its card, and the block that suits its kind. */
import './dashboard.css';
import { renderCompanyCardInto } from '#pages/company/card/page';
import { KIND_SHORT } from '#pages/company/kind/words';
import { share } from '#pages/company/structure/model';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { page, row } from '#pages/kit/layout';
import { coalesced, debounced, until } from '#pages/kit/lifetime';
import { list, listRow } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { muted, strong } from '#pages/kit/text';
import type { MountContext } from '#pages/navigation/modules';
import { openVesselEditor } from '#pages/vessel/details-sheet/sheet';
import { joinPresent, plural } from '#shared/text';
import { record } from '#shared/values';
import { type FactKey, factValue, originOf } from '#shared/vessel/facts';
import { followRecords, readSummary, unreadable, viewOf } from './facts';
import { kindPrompts } from './kind-prompts';
import type { DashboardView } from './view';
import { elsewhere } from './widgets/group';
import { linkButton, managed, owned } from './widgets/pieces';

/**
 * The rows of the vessel card, in order. The known values of `keys` are joined into one cell, with
 * a unit appended where `units` has one. `add` is shown only when none of the keys has a value.
 */
const CELLS: { caption: string; keys: FactKey[]; units?: Partial<Record<FactKey, string>>; add: string }[] = [
  { caption: 'Flag · port', keys: ['flag', 'port'], add: 'add the flag' },
  { caption: 'IMO', keys: ['imo'], add: 'add the IMO number' },
  {
    caption: 'Length · tonnage',
    keys: ['loa', 'gt'],
    units: { loa: ' m', gt: ' GT' },
    add: 'add length and tonnage',
  },
  { caption: 'Built', keys: ['yearBuilt', 'builder'], add: 'add the build year' },
  { caption: 'Class', keys: ['class'], add: 'add the class society' },
  { caption: 'MMSI · call sign', keys: ['mmsi', 'callSign'], add: 'add the radio licence' },
];

/**
 * The facts whose origin decides the chip on the vessel card. Port, builder and call sign are
 * shown in the cells but have no say in it.
 */
const SOURCED: FactKey[] = ['name', 'flag', 'imo', 'loa', 'gt', 'yearBuilt', 'class', 'mmsi'];

const RELOAD_AFTER_MS = 250;

/**
 * Shows a loading state, starts the company card on its own, then reads the summary and fills in
 * the prompts and the block for the kind. After that first load, changes to the records and saved
 * edits come back through `reload`.
 */
export async function mountCompany(surface: Surface, { mcId, label, signal }: MountContext): Promise<void> {
  // Made once and kept for the life of the page. Later loads refill the prompts and the identity
  // block, and leave the company card in its host alone.
  const [prompts, cardHost, identity] = [el('div'), el('div'), el('div')];
  // `load` is declared on the next line. The arrow reads it when the delay has run out, so the
  // order of the two does no harm.
  const reload = debounced(signal, RELOAD_AFTER_MS, () => load());
  const load = coalesced(async () => {
    const summary = await readSummary(mcId);
    // The page may have been left during the read. Without this check a late answer would write
    // its title and contents onto a surface that is no longer this page's.
    if (signal.aborted) return;
    surface.setTitle('Company');
    surface.setHeader?.({ label: summary?.label ?? label, chips: [] });
    // This replaces the whole root, the three hosts included. They live on in their variables, and
    // the next successful load puts them back.
    if (!summary) return fill(surface.root, unreadable());
    const view = viewOf(mcId, summary);
    repaint(prompts, kindPrompts(view, reload));
    fill(identity, identityBlock(view, reload));
    // True on the first load, when the root still holds the loading state, and after an unreadable
    // one. Otherwise the hosts are already in place and stay where they are.
    if (!surface.root.contains(cardHost)) fill(surface.root, page({}, prompts, cardHost, identity));
  });

  fill(surface.root, loadingState('Reading the company…'));
  // Not awaited, so the card and the summary are read side by side. The card is drawn into its
  // host even while that is not yet on the page, and the callback tells it whether the page is
  // still alive.
  until(
    signal,
    renderCompanyCardInto(cardHost, mcId, () => !signal.aborted),
  );
  await load();
  // Begins after the first load, so a change cannot set off a reload before the page has been
  // filled once.
  followRecords(mcId, signal, reload);
}

/** `reload` follows a change of the vessel's particulars. */
function identityBlock(view: DashboardView, reload: () => void): Content {
  if (view.type === 'vessel') return vesselCard(view, reload);
  if (view.type === 'shore') return structureCard(view);
  // A kind other than these three gives false, and the identity host stays empty.
  return view.type === 'holding' && ownershipCard(view);
}

/**
 * One fact from a document is enough for "from a document", even if the operator set the others.
 * "Set by you" needs at least one operator fact and no document fact. With neither there is no
 * chip.
 */
function provenance({ vessel }: DashboardView['d']): string | null {
  const sources = record(vessel?.sources);
  const kinds = SOURCED.map((key) => originOf(sources[key])?.kind);
  if (kinds.includes('document')) return 'from a document';
  return kinds.includes('operator') ? 'set by you' : null;
}

function vesselCard({ mcId, d }: DashboardView, reload: () => void): HTMLElement {
  const { vessel, label } = d;
  const edit = button('Edit vessel details…', {
    onClick: () => openVesselEditor({ mcId, label, current: vessel, onSaved: reload }),
    attributes: { class: 'tc-profile-edit' },
  });
  // With a length of 42 and no tonnage the cell reads "42 m". With neither, it shows the muted
  // "add length and tonnage".
  const facts = CELLS.map(({ caption, keys, units, add }) => {
    const known = keys.map((key) => {
      const value = factValue(vessel, key);
      // A missing value is passed on before the unit is added, so a unit does not stand alone.
      return value && value + (units?.[key] ?? '');
    });
    return [caption, joinPresent(known) || muted(add)] as const;
  });
  return card(
    {
      title: factValue(vessel, 'name') ?? label,
      subtitle:
        joinPresent([factValue(vessel, 'type'), factValue(vessel, 'use')?.toLowerCase()]) || 'Vessel type — add',
      chips: provenance(d) && chip(provenance(d)),
      actions: edit,
    },
    keyValues(facts),
  );
}

function structureLink({ has, go }: DashboardView): Content {
  return has('structure') && linkButton('Structure', () => go('structure'));
}

function openLink({ go }: DashboardView, { label, mcId }: { label: string; mcId: number }): HTMLElement {
  return linkButton(label, () => go('dashboard', mcId), `Open ${label}`);
}

/**
 * Companies with an account here have an `mcId` and can be opened. Those that `elsewhere` returns
 * are known by label alone, so they are shown without a link.
 */
function structureCard(view: DashboardView): HTMLElement {
  const [ownedHere, ownedElsewhere] = [owned(view), elsewhere(view, 'owns')];
  const [managedHere, managedElsewhere] = [managed(view), elsewhere(view, 'manages')];
  // One element can stand in only one place in the page. The second use below is therefore a
  // clone: without it, the note would move out of the first list when both are empty.
  const none = muted('none recorded — add in Structure');
  // Shares are in basis points, 10,000 being the whole. Null means that the share is not recorded,
  // and then nothing is added.
  const shareWords = (bp: number | null) => bp !== null && muted(` · ${share(bp)}`);
  const subsidiaries = [
    ...ownedHere.map((child) => row({ gap: 1 }, openLink(view, child), shareWords(child.shareBp))),
    ...ownedElsewhere.map(({ toLabel, shareBp }) =>
      row({ gap: 1 }, toLabel ?? 'Unnamed company', shareWords(shareBp), muted('not on this Mac')),
    ),
  ];
  const vessels = [
    ...managedHere.map(({ label, mcId }) =>
      chip(label, 'neutral', { title: `Open ${label}`, onClick: () => view.go('dashboard', mcId) }),
    ),
    ...managedElsewhere.map(({ toLabel }) =>
      chip(toLabel ?? 'Unnamed vessel', 'neutral', { title: 'Not an account on this Mac' }),
    ),
  ];
  return card(
    { title: 'Structure', actions: structureLink(view) },
    strong(subsidiaries.length === 1 ? 'Subsidiary' : 'Subsidiaries'),
    subsidiaries.length > 0 ? subsidiaries : none,
    strong(`Manages ${plural(vessels.length, 'vessel')}`),
    vessels.length > 0 ? row({ wrap: true }, vessels) : none.cloneNode(true),
  );
}

/**
 * Lists what the holding owns under its own name. Companies with an account here come first, with
 * link and kind, then the others, which have just a share and a name.
 */
function ownershipCard(view: DashboardView): HTMLElement {
  const { company, label } = view.d;
  const here = owned(view).map((child) => {
    const { shareBp, entityType, vessel } = child;
    // The remainder is told only for a known share below the whole: with 6,000 basis points, the
    // share of 4,000 is held by others. At 10,000 or null there is no such note.
    const others = shareBp !== null && shareBp < 10_000 && muted(` · ${share(10_000 - shareBp)} held by others`);
    // A company without a type gives a missing value here, and its chip then reads "Type not set".
    const kind = entityType === 'vessel' ? 'Vessel company' : entityType && KIND_SHORT[entityType];
    // The particulars hang on the vessel's name. Without one, a stored length or flag is not shown
    // and the hint stands instead. The line is used for vessel companies alone.
    const her = vessel?.name
      ? joinPresent([vessel.name + (vessel.loa ? ` ${vessel.loa} m` : ''), vessel.flag])
      : 'vessel particulars — add on its dashboard';
    return listRow({
      start: el('span', { class: 'db-share' }, share(shareBp)),
      title: row({ wrap: true }, openLink(view, child), chip(kind ?? 'Type not set'), others),
      subtitle: entityType === 'vessel' && her,
    });
  });
  const rest = elsewhere(view, 'owns').map(({ toLabel, shareBp }) =>
    listRow({
      start: el('span', { class: 'db-share' }, share(shareBp)),
      title: toLabel ?? 'Unnamed company',
      subtitle: 'not on this Mac',
    }),
  );
  const rows = [...here, ...rest];
  return card(
    { title: 'Ownership', actions: structureLink(view), flush: rows.length > 0 },
    row({ class: 'db-root' }, strong(company.legalName || label), chip('Holding')),
    rows.length > 0 ? list(rows) : muted('No owned companies yet — add them in Structure, each with its share'),
  );
}
