import { drawInto } from '#pages/kit/screens/hosts';
import type { Handlers, Screen } from '#pages/kit/screens/nodes';
import type { ProvView } from '../../frame/context';
import { keepNumbersIn } from '../../kit/numbers';
import type { ApaAct } from '../words';
import type { ApaContext } from './context';

/**
 * Draws an advance's screen. In provisioning's frame the window shows its head, unless the person has gone on to another
 * view meanwhile.
 */
export function drawAdvance(
  context: ApaContext,
  view: ProvView,
  host: HTMLElement,
  screen: Screen<ApaAct>,
  handlers: Handlers<ApaAct>,
): void {
  const { head, s } = context;
  const showHead: typeof head = (shown) => {
    if (context.view === view) head?.({ ...shown, crumbs: shown.crumbs.slice(1) });
  };
  drawInto(host, screen, handlers, s.signal, {
    showHead: head && showHead,
    onDrawn: () => keepNumbersIn(host),
  });
}
