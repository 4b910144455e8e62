/** "Fleet budget": every yacht that the person manages, and the price sets that re-price their drafts. */
import { RotateCw } from 'lucide';
import { header, splitAct } from '#pages/budget/report/frame';
import { readWords } from '#pages/budget/report/words';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { coalesced } from '#pages/kit/lifetime';
import type { ScreenBlock } from '#pages/kit/screens/blocks';
import { drawPage, openBlockSheet } from '#pages/kit/screens/hosts';
import { loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { MountContext } from '#pages/navigation/modules';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { isCompanyRow } from '#pages/navigation/routes/roster';
import type { FleetAnswer } from '#shared/budget/service-reports/fleet';
import { companyUidOf, normalizeCompanyUid } from '#shared/managed-client';
import { fleetScreen, reportingCurrency } from './page';
import { nameToSave, newSet, type SetState, savedSet, setSheet, setValues, unreadPrice } from './set-sheet';

async function openBudgetOf(uid: string, params?: RouteParams): Promise<void> {
  const clients = await bridge.listManagedClients().catch(() => []);
  const company = clients.find((client) => isCompanyRow(client) && companyUidOf(client) === normalizeCompanyUid(uid));
  if (company) navigate({ mcId: company.id, module: 'budget', params });
  else toast('This yacht is not on this Mac yet');
}

/** `reload` reads the fleet again, under the sheet. */
function openSet(answer: FleetAnswer, first: SetState, signal: AbortSignal, reload: () => Promise<void>): void {
  const currency = reportingCurrency(answer);
  let state = first;
  let refusal: string | null = null;
  let edits = 0;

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
    const [kind, uid] = splitAct(id);
    const fresh = { preview: null, applied: null };
    edits += 1;
    if (kind === 'co') {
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
    const unread = unreadPrice(state, currency);
    if (unread) {
      refuse(unread);
      return null;
    }
    const { set, fiscal_year } = state;
    const name = nameToSave(state);
    const values = setValues(state, currency);
    const owner_company = answer.fleet.managed_by?.uid;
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
    if (!(await save())) return;
    toast('Assumption set saved');
    sheet.close();
    await reload();
  }

  /** Only what is saved can be previewed. An edit meanwhile makes the answer an old one. */
  async function preview(): Promise<void> {
    const asked = edits;
    const companies = [...state.companies];
    const set = await save();
    if (!set) return;
    const previewed = await orRefusal(bridge.p3SetPreview(set, companies));
    if (!previewed.ok) return refuse(previewed.error);
    if (edits === asked) state = { ...state, preview: previewed.data.companies, applied: null };
    sheet.repaint();
  }

  async function apply(): Promise<void> {
    if (!state.set) return;
    const applied = await orRefusal(bridge.p3SetApply(state.set, [...state.companies]));
    if (!applied.ok) return refuse(applied.error);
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
    refusal = null;
    return acts[act]?.();
  };
  const sheet = openBlockSheet(draw, { vals: {}, on, changed });
  signal.addEventListener('abort', sheet.close, { signal: sheet.signal });
}

export async function mountFleetBudget(surface: Surface, { signal }: MountContext): Promise<void> {
  const host = el('div', {}, loadingState('Reading the fleet…'));
  surface.setTitle('Managed fleet');
  fill(surface.root, host);

  function actsOf(answer: FleetAnswer): Record<string, (id: string) => unknown> {
    const sets = answer.assumptions?.sets ?? [];
    const open = (state: SetState) => openSet(answer, state, signal, reload);
    const openSaved = (id?: string) => {
      const saved = id === undefined ? sets[0] : sets.find(({ set }) => set === id);
      open(saved ? savedSet(saved) : newSet(answer));
    };
    const approvals = () => navigate({ mcId: null, module: 'approvals' });
    return {
      yacht: openBudgetOf,
      holding: openBudgetOf,
      cash() {
        const company = answer.cash?.companies.find(({ budget_on, error }) => budget_on && !error);
        return company && openBudgetOf(company.uid, { view: 'cash' });
      },
      approvals,
      'new-set': () => open(newSet(answer)),
      set: openSaved,
      preview: () => openSaved(),
    };
  }

  const reload = coalesced(async () => {
    const answer = await orRefusal(bridge.p3Fleet());
    if (signal.aborted) return;
    if (!answer.ok) {
      const banner = { k: 'banner', tone: 'warn', title: 'The fleet could not be read', text: answer.error } as const;
      const again = { k: 'acts', acts: [{ id: 'again', label: 'Try again' }] } as const;
      drawPage(host, { blocks: [banner, again] }, { vals: {}, on: reload });
      return;
    }
    const screen = fleetScreen(answer.data);
    const read = readWords(answer.at, answer.offline);
    const acts = actsOf(answer.data);
    const on = (act: string) => {
      const [kind, id] = splitAct(act);
      return acts[kind]?.(id);
    };
    // The head has no refresh of its own where no company is open.
    header(surface, screen, read, reload, [muted(read), button('Refresh', { icon: RotateCw, onClick: reload })]);
    drawPage(host, screen, { vals: {}, on }, `From this Mac’s log · ${read}`);
  });
  await reload();
}
