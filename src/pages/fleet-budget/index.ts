/** "Fleet budget": every yacht that the person manages, and the price sets that re-price their drafts. */
import { RotateCw } from 'lucide';
import { header, splitAct } from '#pages/budget/report/frame';
import { readWords } from '#pages/budget/report/words';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { coalesced } from '#pages/kit/lifetime';
import { drawPage } from '#pages/kit/screens/hosts';
import { loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { MountContext } from '#pages/navigation/modules';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { isCompanyRow } from '#pages/navigation/routes/roster';
import type { FleetAnswer } from '#shared/budget/service-reports/fleet';
import { companyUidOf, normalizeCompanyUid } from '#shared/managed-client';
import { openSet } from './open-set';
import { fleetScreen } from './page';
import { newSet, type SetState, savedSet } from './set-sheet';

/**
 * Shows the managed fleet and leads from it to a yacht's budget, the approvals or the sheet of a
 * price set. Mounting puts up a loading state and then runs `reload`, which fetches the fleet and
 * draws the screen together with a new set of acts, so that both work on the same answer. A yacht
 * is known there by its company uid, while navigation needs the local id, so the uid is first
 * looked up among this Mac's clients, and a toast tells when it is missing. Sheets are given the
 * same `reload`, by which what they save reaches the fleet behind them.
 */
async function openBudgetOf(uid: string, params?: RouteParams): Promise<void> {
  const clients = await bridge.listManagedClients();
  const company = clients.find((client) => isCompanyRow(client) && companyUidOf(client) === normalizeCompanyUid(uid));
  if (company) navigate({ mcId: company.id, module: 'budget', params });
  else toast('This yacht is not on this Mac yet');
}

export async function mountFleetBudget(surface: Surface, { signal }: MountContext): Promise<void> {
  const host = el('div', {}, loadingState('Reading the fleet…'));
  surface.setTitle('Managed fleet');
  fill(surface.root, host);

  // Keyed by the kind of act, and each entry may take the id that came with it.
  function actsOf(answer: FleetAnswer): Record<string, (id: string) => unknown> {
    const sets = answer.assumptions?.sets ?? [];
    const open = (state: SetState) => openSet(answer, state, signal, reload);
    const openSaved = (id?: string) => {
      // No id means the first saved set. Where that finds nothing, because there are no sets or
      // the id is unknown, the sheet opens on a new one.
      const saved = id === undefined ? sets[0] : sets.find(({ set }) => set === id);
      open(saved ? savedSet(saved) : newSet(answer));
    };
    const approvals = () => navigate({ mcId: null, module: 'approvals' });
    return {
      yacht: openBudgetOf,
      holding: openBudgetOf,
      cash() {
        // The act names no yacht, so the first with its budget on and no error is taken. If there
        // is none, nothing happens.
        const company = answer.cash?.companies.find(({ budget_on, error }) => budget_on && !error);
        return company && openBudgetOf(company.uid, { view: 'cash' });
      },
      approvals,
      'new-set': () => open(newSet(answer)),
      set: openSaved,
      // Called without arguments, so that an id in the act is dropped and the first set opens.
      preview: () => openSaved(),
    };
  }

  const reload = coalesced(async () => {
    const answer = await orRefusal(bridge.p3Fleet());
    // The surface may have closed during the read, and must not be drawn on then.
    if (signal.aborted) return;
    if (!answer.ok) {
      const banner = { k: 'banner', tone: 'warn', title: 'The fleet could not be read', text: answer.error } as const;
      const again = { k: 'acts', acts: [{ id: 'again', label: 'Try again' }] } as const;
      // "Try again" is the only act on this page, so `reload` can stand as the handler without
      // looking at which act came.
      drawPage(host, { blocks: [banner, again] }, { vals: {}, on: reload });
      return;
    }
    const screen = fleetScreen(answer.data);
    const read = readWords(answer.at, answer.offline);
    const acts = actsOf(answer.data);
    const on = (act: string) => {
      // A kind without an entry is ignored.
      const [kind, id] = splitAct(act);
      return acts[kind]?.(id);
    };
    // The head has no refresh of its own where no company is open.
    header(surface, screen, read, reload, [muted(read), button('Refresh', { icon: RotateCw, onClick: reload })]);
    drawPage(host, screen, { vals: {}, on }, `From this Mac’s log · ${read}`);
  });
  await reload();
}
