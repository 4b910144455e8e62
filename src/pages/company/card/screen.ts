/** The company card on screen. It holds no data: it draws the core's view of the card, and sends each change there. */
import { onPersonal } from '#pages/companies/personal-state';
import { bridge } from '#pages/kit/bridge';
import { type Content, classes, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { until } from '#pages/kit/lifetime';
import { failedState, loadingState } from '#pages/kit/states';
import { eyebrow } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { uiLog } from '#pages/kit/ui-log';
import { applyOps, baseOf } from '#shared/company/card/changes';
import { isPersonalCard } from '#shared/company/card/paths';
import type { CardOp, CardView, CompanyCard } from '#shared/company/card/records';
import { announce, onCompanyChanged } from '../changed';
import { kindRow } from '../kind/row';
import { fillKeepingFocus } from '../parts';
import { callAccount } from '../personal-account/calls';
import type { CardContext } from './context';
import { head } from './header';
import { banners } from './notices';
import { addresses } from './sections/addresses';
import { bank } from './sections/bank';
import { documents } from './sections/documents';
import { contact, identity } from './sections/identity';
import { accessSection, accountSection, pointers } from './sections/pointers';
import { tax } from './sections/tax';
import { verification } from './sections/verification';
import { cardTitle, conflictOf, conflictWords, refusalOf, savedWords } from './words';

interface ScreenOptions {
  context?: 'sheet' | 'company';
  /** Whether the host still shows it. */
  alive?: () => boolean;
  /** Called when one of its pointers has opened another screen. */
  onLeave?: () => void;
}

/**
 * The order here is the order on screen. A section that does not apply gives null: the access and
 * account sections on a company's card, the pointers on a personal one.
 */
const SECTIONS: ((context: CardContext) => Content)[] = [
  head,
  banners,
  identity,
  contact,
  addresses,
  tax,
  bank,
  documents,
  verification,
  accessSection,
  accountSection,
  pointers,
];

export function companyCardScreen(mcId: number, options: ScreenOptions = {}): { el: HTMLElement; dispose(): void } {
  const life = new AbortController();
  const root = el(
    'section',
    { class: classes('cc-card', options.context !== 'sheet' && 'k-card'), 'aria-label': 'Company card' },
    eyebrow('Company card'),
    loadingState('Reading the card…'),
  );
  // Made once, outside the paints, so that the identity section places the same kind row each
  // time.
  const kind = kindRow(mcId, { onChanged: load });
  // The elements made through `once`, by name. A repaint puts the same element back instead of
  // building a new one that has lost its state.
  const blocks = new Map<string, HTMLElement | null>();
  // One symbol for each open editor. While the set is not empty, `paint` leaves the screen alone,
  // so a background read can't wipe what is being typed.
  const editors = new Set<symbol>();
  const isAlive = () => !life.signal.aborted && (options.alive?.() ?? true);
  // Null until the first read succeeds. From then on it is one object whose `view` is replaced, so
  // handlers drawn earlier still reach the newest view.
  let context: CardContext | null = null;
  /** The card as the open editors were opened with it, as they hold back the paints. */
  let painted: CompanyCard | null = null;
  let isPaintWaiting = false;

  function paint(): void {
    // Noted before the early return, so that the last editor to close knows a paint is owed.
    isPaintWaiting = editors.size > 0;
    const shown = context;
    if (!shown || isPaintWaiting || !isAlive()) return;
    painted = shown.view.card;
    root.setAttribute('aria-label', cardTitle(shown.view.card));
    root.toggleAttribute('data-personal', isPersonalCard(shown.view.card));
    fillKeepingFocus(root, () => SECTIONS.flatMap((section) => section(shown)));
  }

  function holdPaint(): () => void {
    const editor = Symbol();
    editors.add(editor);
    // With two editors open and a paint waiting, the first release calls `paint`, which finds one
    // editor left and goes on waiting; the second draws. Calling the same release twice does
    // nothing, as its symbol is already gone.
    return () => {
      if (editors.delete(editor) && isPaintWaiting) paint();
    };
  }

  function show(view: CardView): void {
    context ??= contextOf(view);
    context.view = view;
    paint();
  }

  async function load({ refresh = false } = {}): Promise<void> {
    try {
      const view = await (refresh ? bridge.companyCardRefresh(mcId) : bridge.companyCardGet(mcId));
      if (!isAlive()) return;
      // Worked out before `show`, which replaces the card it is compared with. The summary is
      // asked for on a refresh, or when the card has just become a personal one, not at every
      // read.
      const wantsSummary = isPersonalCard(view.card) && (refresh || !isPersonalCard(context?.view.card));
      show(view);
      if (wantsSummary) void callAccount('summary', mcId);
    } catch (error) {
      const why = ipcErrorText(error);
      uiLog('company-card', `the card was not read — ${why}`, mcId);
      // A failed read takes over the screen only when no card has been read yet; later the card
      // already drawn stays, and the failure is just logged.
      if (!context) fill(root, failedState(`The company card could not be read — ${why}`, { onRetry: load }));
    }
  }

  // Failures end up as a note under `key`, not as a rejection, so callers need no catch for a
  // refused or failed save.
  async function edit(shown: CardContext, ops: CardOp[], key: string): Promise<void> {
    // Kept from before the save, because `shown.view` is replaced below and `conflictOf` needs the
    // old list as well as the new.
    const { conflicts } = shown.view;
    shown.notes.delete(key);
    try {
      // The base comes from `painted`, not from `shown.view`: a read that arrives while an editor
      // is open renews the view, but the person is still changing the older values.
      shown.view = await bridge.companyCardEdit(mcId, ops, painted && baseOf(painted, ops));
      // Takes the person's own change into the base. Otherwise a second editor, still open, would
      // save against values from before the first one's save.
      painted &&= applyOps(painted, ops);
      const refusal = refusalOf(shown.view, ops);
      if (refusal) {
        shown.notes.set(key, refusal);
      } else {
        const conflict = conflictOf(shown.view, ops, conflicts);
        toast(conflict ? conflictWords(conflict) : savedWords(shown.view, navigator.onLine));
        shown.announce();
      }
    } catch (error) {
      shown.notes.set(key, ipcErrorText(error));
    }
    paint();
  }

  function contextOf(view: CardView): CardContext {
    const made: CardContext = {
      mcId,
      view,
      isEmbedded: options.context === 'company',
      signal: life.signal,
      notes: new Map(),
      adding: { docType: 'other', note: '', isBusy: false },
      kind,
      holdPaint,
      paint,
      show,
      // A `make` that gave null is asked again at the next paint, since `??` treats a stored null
      // as absent.
      once(name, make) {
        const block = blocks.get(name) ?? make();
        blocks.set(name, block);
        return block;
      },
      refresh: () => load({ refresh: true }),
      edit: (ops, key) => edit(made, ops, key),
      announce: () => announce(mcId, root),
      leave: () => options.onLeave?.(),
    };
    return made;
  }

  // A change can name the company by either id; the second is known only once a card has been
  // read.
  const isOurs = (id: number) => id === mcId || id === context?.view.managedClientId;
  // `load` deals with its own failures, so the kind is refreshed even when the card could not be
  // read.
  const loadAll = () => load().then(kind.refresh);
  // Before the first card, every change from the core leads to a read, because the ids can't be
  // fully matched yet. News about personal accounts needs just a paint: it is kept outside the
  // card.
  until(
    life.signal,
    bridge.onCompanyCardChanged((id) => (!context || isOurs(id)) && load()),
    onCompanyChanged(root, (id) => isOurs(id) && loadAll()),
    onPersonal(() => isPersonalCard(context?.view.card) && paint()),
    // What the person may change follows the sign-in.
    bridge.onSessionChanged(() => loadAll()),
  );
  void loadAll();
  // Aborting makes `isAlive` false, so an answer that comes late is not painted. The element
  // itself is left for the host to remove.
  return { el: root, dispose: () => life.abort() };
}
