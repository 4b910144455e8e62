/** The maintenance jobs priced against the budget: in the budget itself, and on the yacht's own page. */

import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { fill } from '#pages/kit/el';
import type { ScreenRecord } from '#pages/kit/screens/blocks';
import { drawPage } from '#pages/kit/screens/hosts';
import { navigate } from '#pages/navigation/routes';
import { splitAct, type Viewer, viewerOf } from '../frame';
import { readWords } from '../words';
import { pricedScreen } from './cards';

const NOT_YOUR_ROLE = 2095;
const OTHER_DEPARTMENT = 2179;
const NO_BUDGET = 2878;

interface PricedOptions {
  /** The head of the line to show. */
  line?: string | null;
  viewer?: Viewer;
  signal: AbortSignal;
  /** Whether to say under the page where its figures come from. */
  foot?: boolean;
  onYachtMaint(): unknown;
  /** Offered while the year has no budget, as in its first days. */
  onYearBefore?(): unknown;
}

/** A year without a budget, or a lost connection, says nothing of the reader's role. */
export function refusalWords(
  { code, error }: { code: number | null; error: string },
  { fy, line }: { fy: number; line: string | null },
): { title: string; text: string } {
  if (code === OTHER_DEPARTMENT) return { title: `${line ?? 'That line'} is another department’s line`, text: error };
  if (code === NO_BUDGET) return { title: `${fy} has no budget yet`, text: 'Its jobs are priced once it has one.' };
  if (code !== NOT_YOUR_ROLE) return { title: 'The jobs cannot be priced just now', text: error };
  return {
    title: 'The priced view is not open to you here',
    text: 'The priced view reads the budget: the captain and the manager read it in Budget › Maintenance.',
  };
}

/** Null when nothing was drawn but a refusal. */
type Drawn = { screen: ScreenRecord; read: string } | null;

export async function pricedInto(host: HTMLElement, mcId: number, fy: number, options: PricedOptions): Promise<Drawn> {
  const { line = null, signal, foot, onYachtMaint, onYearBefore } = options;
  const [answer, viewer] = await Promise.all([
    orRefusal(bridge.p3Priced(mcId, fy, line)),
    options.viewer ?? viewerOf(mcId),
  ]);
  if (signal.aborted) return null;
  const showLine = (head: string | null) => pricedInto(host, mcId, fy, { ...options, viewer, line: head });

  if (!answer.ok) {
    const actions = [
      answer.code === OTHER_DEPARTMENT && linkButton('Back to your department’s lines', () => showLine(null)),
      answer.code === NO_BUDGET && onYearBefore && linkButton(`The jobs of ${fy - 1}`, onYearBefore),
    ];
    fill(host, banner({ tone: 'busy', ...refusalWords(answer, { fy, line }), actions }));
    return null;
  }

  const screen = pricedScreen(answer.data, viewer, line);
  const read = readWords(answer.at, answer.offline);
  const on = (act: string) => {
    const [kind, id] = splitAct(act);
    if (kind === 'yacht-maint') return onYachtMaint();
    if (kind === 'line') return showLine(id);
    return navigate({ mcId, module: 'provisioning', params: { order: id } });
  };
  drawPage(host, screen, { vals: {}, on }, foot ? `From this Mac’s log · ${read}` : undefined);
  return { screen, read };
}
