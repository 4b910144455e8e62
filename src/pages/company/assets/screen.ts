/** The Assets tab: the company's register, and what it holds elsewhere in the app. */
import { Car, House, Landmark, Package, Sailboat, Ship } from 'lucide';
import { orNull } from '#pages/kit/answers';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { countBadge } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { headingRow, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import type { Surface } from '#pages/kit/surfaces';
import { muted, strong } from '#pages/kit/text';
import { openBanking } from '#pages/navigation/ledger-link';
import type { MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { SERVICE_NAME } from '#shared/addresses';
import type { Balances } from '#shared/balances';
import { joinPresent, plural } from '#shared/text';
import { isOneOf, type JsonRecord } from '#shared/values';
import { factValue } from '#shared/vessel/facts';
import { addButton, mountRecordScreen, type RecordScreen, recordRow } from '../record-parts';
import { type AssetForm, type HeldAsset, renderForm } from './form';
import { assetOf, CATEGORIES, type Category, GROUPS, money, totalsWords } from './model';

/**
 * Keyed by category, so a new one in GROUPS without an icon here fails to compile in entryRow.
 */
const ICONS = { tender: Sailboat, vehicle: Car, property: House, other: Package };

type Screen = RecordScreen<AssetForm>;

/**
 * What one load gathers and draw shows. A bank of null covers both a company not found in the
 * overview and one found with no accounts or cards.
 */
interface Holdings {
  entries: HeldAsset[];
  label: string;
  isVessel: boolean;
  particulars: JsonRecord | null;
  bank: { byCurrency: Balances; accounts: number; cards: number } | null;
}

/** The dashboard knows all of this too, but works out a company's whole year for it. */
async function load({ mcId, label, entityType }: MountContext): Promise<Holdings> {
  // The three reads run side by side, and a failed list of records counts as an empty one, so one
  // failure doesn't keep the others off the page.
  const [records, particulars, overview] = await Promise.all([
    bridge.recordsList(mcId, 'asset').catch(() => []),
    bridge.recordsList(mcId, 'vessel_particulars').catch(() => []),
    orNull(bridge.overviewSummary()),
  ]);
  // A client can gather several banks, so the company is looked for under the client's own id and
  // then among the ids of its banks.
  const row = overview?.clients.find(({ id, banks }) => id === mcId || banks?.some((bank) => bank.id === mcId));
  // An empty label from the overview gives way to the one from the context, hence || and not ??.
  // Where there are several records of particulars, the last in the list counts.
  return {
    entries: records.map((stored) => ({ ...assetOf(stored.body), stored })),
    label: row?.label || label,
    isVessel: entityType === 'vessel',
    particulars: particulars.at(-1)?.body ?? null,
    bank:
      row && row.accountCount + row.cardCount > 0
        ? { byCurrency: row.balances, accounts: row.accountCount, cards: row.cardCount }
        : null,
  };
}

/**
 * A row at rest. Opening it for editing sets the screen's form, after which section draws the form
 * in its place.
 */
function entryRow(screen: Screen, entry: HeldAsset): HTMLElement {
  const { stored, name, category, identifier, acquiredOn, notes, valueCents, currency } = entry;
  const known = joinPresent([identifier, acquiredOn && `acquired ${dayWord(acquiredOn)}`]);
  // An amount without a currency can't be worded and counts as not set, just as totals leaves it
  // out. A value of 0 with a currency is shown as money.
  const value = valueCents !== null && currency ? strong(money(valueCents, currency)) : muted('value not set');
  return recordRow(screen, {
    stored,
    name,
    start: iconTile(ICONS[category]),
    title: name,
    subtitle: [known || 'no reference or date yet', notes && el('span', { class: 'cr-notes' }, notes)],
    facts: el('span', { class: 'k-amount' }, value),
    // The id is what section compares to find the row that turns into a form.
    onEdit: () => screen.open({ recordId: stored.recordId }),
    removal: {
      title: `Remove ${name}?`,
      message: 'It leaves the register here and, once synced, on every device.',
      failed: 'Could not remove it',
    },
  });
}

/**
 * Draws one category, even when it is empty, so that the page keeps its four cards. The count and
 * the sums are of this category alone.
 */
function section(screen: Screen, { entries, bank }: Holdings, category: Category): HTMLElement {
  const own = entries.filter((entry) => entry.category === category);
  // With no form open the right side is undefined, and while adding it is null; neither equals a
  // stored id, so all the entries are then drawn as rows.
  const rows = own.map((entry) =>
    entry.stored.recordId === screen.form?.recordId
      ? renderForm(screen, bank?.byCurrency ?? {}, entry)
      : entryRow(screen, entry),
  );
  return card(
    {
      title: GROUPS[category].title,
      chips: own.length > 0 && countBadge(own.length),
      actions: el('span', { class: 'k-amount k-muted' }, totalsWords(own)),
      flush: true,
    },
    list(rows.length > 0 ? rows : el('p', { class: 'cr-none' }, 'None recorded.')),
  );
}

/**
 * Shows a few particulars and leads to the dashboard, where the rest of them are.
 */
function vesselRow(mcId: number, { particulars, label }: Holdings): HTMLElement {
  // The names on the left follow the order of the keys on the right; a change to one list has to
  // be made in the other.
  const [name, loa, flag, imo] = (['name', 'loa', 'flag', 'imo'] as const).map((key) => factValue(particulars, key));
  const open = button('Vessel details', {
    size: 'small',
    attributes: { 'aria-label': 'Open the dashboard with the vessel details' },
    onClick: () => navigate({ mcId, module: 'dashboard' }),
  });
  // Missing particulars leave no gap: with a flag and no length or IMO number, the flag stands
  // alone. The fallback words appear when all three are missing.
  const facts = joinPresent([loa && `${loa} m`, flag, imo && `IMO ${imo}`]) || 'particulars not added yet';
  return listRow({ start: iconTile(Ship), title: 'The vessel', subtitle: name ?? label, end: [muted(facts), open] });
}

/**
 * The balances are left to Banking; this row gives just the counts. It is drawn without bank data
 * too, so that the way to Banking stays.
 */
function bankRow(mcId: number, { bank }: Holdings): HTMLElement {
  const open = button('Banking', {
    size: 'small',
    attributes: { 'aria-label': 'Open Banking' },
    onClick: () => openBanking(mcId),
  });
  const counts = bank && `${plural(bank.accounts, 'account')} · ${plural(bank.cards, 'card')}`;
  return listRow({
    start: iconTile(Landmark),
    title: 'Bank accounts and cards',
    subtitle: 'balances live in Banking, per currency',
    end: [muted(counts ?? 'no bank data on this Mac yet'), open],
  });
}

function alsoHeld(mcId: number, holdings: Holdings): HTMLElement {
  // Particulars on record are enough for the vessel row, even where the company's type is not
  // vessel.
  const hasVessel = holdings.isVessel || holdings.particulars !== null;
  return card(
    { title: 'Also held', subtitle: 'Read from the company — not part of the register', flush: true },
    list(hasVessel && vesselRow(mcId, holdings), bankRow(mcId, holdings)),
  );
}

/**
 * Runs on what load gave and on which form is open. The register comes first, category by
 * category, then what is held elsewhere.
 */
function draw(holdings: Holdings, screen: Screen): Content {
  const { entries, bank } = holdings;
  // The form has three states: none open gives undefined, adding gives null, editing gives an id.
  // A looser test such as == null would take "none open" for adding.
  const isAdding = screen.form?.recordId === null;
  // Empty when no entry has both a value and a currency, which brings up the other subtitle. While
  // an entry is edited, the add button stays but is no longer the primary one.
  const sums = totalsWords(entries);
  return stack(
    { gap: 4, class: 'cr-page' },
    headingRow('h3', {
      title: `${plural(entries.length, 'asset')} in the register`,
      subtitle: sums ? `${sums} · each currency on its own` : 'No values recorded yet',
      actions:
        !isAdding && addButton(screen, '+ Add an asset', { recordId: null }, screen.form ? undefined : 'primary'),
    }),
    isAdding && card({ flush: true }, renderForm(screen, bank?.byCurrency ?? {}, null)),
    CATEGORIES.map((category) => section(screen, holdings, category)),
    alsoHeld(screen.mcId, holdings),
  );
}

/**
 * Sets the title and hands the rest to mountRecordScreen: load fetches the holdings, draw turns
 * them into content, and concerns tells which changes matter to them.
 */
export function mountAssets(surface: Surface, context: MountContext): Promise<void> {
  const { mcId, signal } = context;
  const subtitle = `Tenders & toys, vehicles, property · values in their own currency, synced to ${SERVICE_NAME}`;
  surface.setTitle('Assets', null, subtitle);
  return mountRecordScreen(surface, {
    mcId,
    signal,
    load: () => load(context),
    draw,
    // The two kinds are the ones that load reads, and a change of kind '*' counts as well. A kind
    // added to load has to be added here too. Changes in other companies are passed over.
    concerns: (changed, kind) => changed === mcId && isOneOf(kind, ['asset', 'vessel_particulars', '*']),
  });
}
