/** The sheet of a price set on screen: it is saved, previewed on the chosen yachts, and applied to their drafts. */
import { splitAct } from '#pages/budget/report/frame';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import type { ScreenBlock } from '#pages/kit/screens/blocks';
import { openBlockSheet } from '#pages/kit/screens/hosts';
import { toast } from '#pages/kit/toast';
import type { FleetAnswer } from '#shared/budget/service-reports/fleet';
import { reportingCurrency } from './page';
import { nameToSave, type SetState, setSheet, setValues, unreadPrice } from './set-sheet';

/** `reload` reads the fleet again, under the sheet. */
export function openSet(answer: FleetAnswer, first: SetState, signal: AbortSignal, reload: () => Promise<void>): void {
  // Fixed while the sheet is open, as `answer` is the fleet read before it. A reload draws the
  // page below and leaves this sheet's answer alone.
  const currency = reportingCurrency(answer);
  // Replaced by a new object at each change, never altered in place, so the state passed in stays
  // as it was.
  let state = first;
  let refusal: string | null = null;
  // Counts changes, so that a preview can tell whether its question is still the current one.
  let edits = 0;

  // The refusal has to be the last block: `refuse` scrolls to the last child to bring it into
  // view.
  function draw() {
    const screen = setSheet(answer, state);
    const refused: ScreenBlock[] = refusal ? [{ k: 'banner', tone: 'bad', title: refusal }] : [];
    return { ...screen, blocks: [...screen.blocks, ...refused] };
  }

  function refuse(error: string): void {
    refusal = error;
    sheet.repaint();
    sheet.root.querySelector('.k-screen > :last-child')?.scrollIntoView({ block: 'nearest' });
  }

  /** What was previewed is no longer what would be applied. */
  function changed(id: string, value: string): void {
    // For a yacht's tick box the second part is its company uid. Any other id is, whole, the name
    // of the state's field to set.
    const [kind, uid] = splitAct(id);
    const fresh = { preview: null, applied: null };
    edits += 1;
    if (kind === 'co') {
      // A copy, because the set in the old state may still be in use elsewhere. An empty value
      // means unticked.
      const companies = new Set(state.companies);
      if (value) companies.add(uid);
      else companies.delete(uid);
      state = { ...state, ...fresh, companies };
    } else {
      state = { ...state, ...fresh, [id]: value };
    }
    sheet.repaint();
  }

  /** Answers the saved set's id; null after a refusal, which is then shown. */
  async function save(): Promise<string | null> {
    // A price that cannot be read stops the save before anything is sent.
    const unread = unreadPrice(state, currency);
    if (unread) {
      refuse(unread);
      return null;
    }
    const { set, fiscal_year } = state;
    const name = nameToSave(state);
    const values = setValues(state, currency);
    const owner_company = answer.fleet.managed_by?.uid;
    // The id goes along only once the set has one. The first save of a new set sends none, and the
    // id in the answer is kept below for the saves after it.
    const input = { ...(set && { set }), name, fiscal_year, currency, owner_company, values };
    const saved = await orRefusal(bridge.p3SetSave(input));
    if (!saved.ok) {
      refuse(saved.error);
      return null;
    }
    state = { ...state, name, set: saved.data.set.set };
    return state.set;
  }

  async function saveAndClose(): Promise<void> {
    // After a refusal the sheet stays open, with the reason on it and the entries intact.
    if (!(await save())) return;
    toast('Assumption set saved');
    sheet.close();
    await reload();
  }

  /** Only what is saved can be previewed. An edit meanwhile makes the answer an old one. */
  async function preview(): Promise<void> {
    // Taken before the save, as the person can go on editing during both calls. If `edits` is 4
    // here and 5 when the preview arrives, the figures belong to an older choice and are dropped.
    const asked = edits;
    const companies = [...state.companies];
    const set = await save();
    if (!set) return;
    // Not awaited: the page below can catch up while the preview runs.
    void reload();
    const previewed = await orRefusal(bridge.p3SetPreview(set, companies));
    if (!previewed.ok) return refuse(previewed.error);
    if (edits === asked) state = { ...state, preview: previewed.data.companies, applied: null };
    sheet.repaint();
  }

  async function apply(): Promise<void> {
    // Only a set that has been saved has an id to apply.
    if (!state.set) return;
    const applied = await orRefusal(bridge.p3SetApply(state.set, [...state.companies]));
    if (!applied.ok) return refuse(applied.error);
    // The result takes the place of the preview, so the two are not shown together.
    state = { ...state, preview: null, applied: applied.data.companies };
    toast('Applied to the drafts');
    sheet.repaint();
    void reload();
  }

  const acts: Record<string, () => unknown> = {
    'set-save': saveAndClose,
    'set-preview': preview,
    'set-apply': apply,
  };
  const on = (act: string) => {
    // An old refusal does not outlast the next act. The banner itself goes at the next repaint.
    refusal = null;
    return acts[act]?.();
  };
  // The functions above use `sheet`, which works because they run only from its handlers. `draw`
  // must not touch it, as it may be called while the sheet is still being opened.
  const sheet = openBlockSheet(draw, { vals: {}, on, changed });
  // The sheet closes with the page it came from. Its own signal removes the listener, so that
  // closed sheets do not pile up on the page's signal.
  signal.addEventListener('abort', sheet.close, { signal: sheet.signal });
}
