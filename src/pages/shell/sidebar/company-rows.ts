/** The lines of the companies: those on this Mac, and those that an administrator may still open. */
import { CreditCard, Lock } from 'lucide';
import type { AccessRecord } from '#core/identity/access';
import { reloadIdentity } from '#pages/account/identity';
import { openCompanyMenu } from '#pages/bank/connections/menu';
import { accessFor, effectiveAbilities } from '#pages/companies/access';
import type { CompanyRow } from '#pages/companies/roster';
import { refreshRoster } from '#pages/companies/roster';
import { KIND_ICONS } from '#pages/company/kind/icons';
import { KIND_SHORT } from '#pages/company/kind/words';
import { bridge } from '#pages/kit/bridge';
import { type Child, classes, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { pageEdition } from '#pages/navigation/edition';
import { getRoute, navigate } from '#pages/navigation/routes';
import { syncDot } from '#pages/sync/feed';
import { type CompanyKind, kindOfCompanyType } from '#shared/company-kind';
import { joinPresent } from '#shared/text';
import { draggable, line, lineName, moveButtons } from './line';
import { isEditing, moveCompany, repaint } from './state';
import { tabRows } from './tab-rows';
import type { TreeLine } from './tree';

/**
 * The uids whose opening is still under way. openListed uses it to ignore a second click, and
 * lazyRow to draw the line as busy.
 */
const opening = new Set<string>();
/** Why a listed company did not open, by its uid. */
const refusals = new Map<string, string>();

/** A company's line and, while it is on screen, its tabs. */
export function companyBlock(treeLine: TreeLine<CompanyRow>): HTMLElement {
  // Only the company of the current route gets the wrapper with the tabs; the rail looks for that
  // wrapper's class when it scrolls the current company into view.
  const { company, depth } = treeLine;
  if (getRoute().mcId !== company.id) return companyRow(treeLine);
  return el('div', { class: 'tcn-current' }, companyRow(treeLine), tabRows(company, depth));
}

function companyRow({ company, depth, shareBp, level, siblings }: TreeLine<CompanyRow>): HTMLElement {
  const { id, label } = company;
  const grant = accessFor(id);
  // The share comes in hundredths of a percent and is rounded to a whole one: 3333 becomes "33%",
  // 5050 becomes "51%".
  const share = shareBp === null ? null : `${Math.round(shareBp / 100)}%`;
  // In edit mode a top-level line can be moved even when it stands alone, while a nested one needs
  // at least one sibling.
  const isMovable = isEditing() && siblings.length > (depth === 0 ? 0 : 1);
  // The position among the siblings, from zero. The arrows ask for place - 1 or place + 1, and a
  // line dropped here takes this very place.
  const place = siblings.indexOf(id);
  const key = `co:${id}`;
  const row = line(
    {
      key,
      class: 'tcn-company',
      depth,
      grip: isMovable && depth === 0,
      current: getRoute().mcId === id && getRoute().module === 'dashboard',
      title: companyTitle(company, grant, share),
      attributes: { 'aria-label': label },
      onOpen: () => navigate({ mcId: id, module: 'dashboard' }),
      end: isEditing()
        ? isMovable && moveButtons(label, key, (step) => moveCompany(level, siblings, id, place + step))
        : marks(id, grant, share),
    },
    kindIcon(company.kind),
    lineName(label),
  );
  // The level is the drag group, so a company can be dropped only among those under the same
  // owner. Drag data is text, which is why the id goes out as a string and comes back as a number.
  if (isMovable)
    draggable(row, 'co', level, String(id), (dragged) => moveCompany(level, siblings, Number(dragged), place));
  if (pageEdition() === 'quendrill') {
    row.addEventListener('contextmenu', ({ clientX, clientY }) =>
      openCompanyMenu(clientX, clientY, company.primary, company.banks),
    );
  }
  return row;
}

/**
 * The order of the checks matters: a frozen grant is told as removed access even if it came
 * through 'godmode'. Otherwise the parts that apply are joined, as in "Name — owned 50% — 2
 * banks"; a single bank is not mentioned.
 */
function companyTitle({ label, banks }: CompanyRow, grant: AccessRecord | null, share: string | null): string {
  if (grant?.state === 'frozen') return `${label} — access removed on the network service; read-only copy`;
  if (grant?.via === 'godmode') {
    const isFull = effectiveAbilities(grant).includes('bank.hold');
    return isFull ? `${label} — Tolvik admin, full access` : `${label} — Tolvik admin, view only`;
  }
  return joinPresent([label, share && `owned ${share}`, banks.length > 1 && `${banks.length} banks`], ' — ');
}

/**
 * A frozen company shows the lock in place of the sync dot, since its copy is read-only. The
 * share, when known, stands before either.
 */
function marks(id: number, grant: AccessRecord | null, share: string | null): Child[] {
  const lock = el(
    'span',
    { class: 'tcn-mark', title: 'Read-only copy' },
    icon(Lock, { size: 12, label: 'Read-only copy' }),
  );
  return [
    share && el('span', { class: 'tcn-mark', role: 'img', 'aria-label': `owned ${share}` }, share),
    grant?.state === 'frozen' ? lock : el('span', { class: 'tcn-mark' }, syncDot(id)),
  ];
}

function kindIcon(kind: CompanyKind | null): HTMLElement {
  // In this edition every kind but 'personal' gets the same card and the word "Company", and so
  // does a kind that is not set.
  const isPlain = pageEdition() === 'quendrill' && kind !== 'personal';
  const word = kind ? KIND_SHORT[kind] : 'Type not set';
  // Without a kind the drawing falls back to the 'shore' icon, while the title still says that the
  // type is not set.
  const drawing = isPlain ? CreditCard : KIND_ICONS[kind ?? 'shore'];
  return el('span', { class: 'tcn-kind', title: isPlain ? 'Company' : word }, icon(drawing));
}

/**
 * A listed company is keyed by its uid, because this line has no local id to use. After a refusal
 * the title gives the reason instead of the download hint.
 */
export function lazyRow({ companyUid: uid, companyName, companyType }: AccessRecord): HTMLElement {
  const kind = kindOfCompanyType(companyType);
  const name = companyName || uid;
  const isBusy = opening.has(uid);
  return line(
    {
      key: `lazy:${uid}`,
      class: classes('tcn-lazy', isBusy && 'busy'),
      title: refusals.get(uid) ?? `${name} — downloads when you open it`,
      onOpen: () => void openListed(uid),
    },
    icon(kind ? KIND_ICONS[kind] : CreditCard),
    lineName(isBusy ? `${companyName || 'Company'} — opening…` : name),
  );
}

/**
 * Opens a listed company and goes to its dashboard. The line is repainted twice: first as busy
 * with the old refusal cleared, then with the outcome.
 */
async function openListed(uid: string): Promise<void> {
  if (opening.has(uid)) return;
  opening.add(uid);
  refusals.delete(uid);
  repaint();
  const answer = await bridge.companiesOpen(uid).catch(() => null);
  if (answer?.ok && answer.managedClientId !== null) {
    // Identity and roster are both reloaded before the navigation, so that the rail can already
    // know the company when its dashboard opens.
    await Promise.all([reloadIdentity(), refreshRoster()]);
    navigate({ mcId: answer.managedClientId, module: 'dashboard' });
  } else {
    // The service's own words are kept when it refuses. A failed call, an empty error or a success
    // without a local id gets the general sentence.
    refusals.set(uid, (answer && !answer.ok && answer.error) || 'Could not open — try again');
  }
  opening.delete(uid);
  repaint();
}
