import { bridge } from '#pages/kit/bridge';
import { debounced, until } from '#pages/kit/lifetime';
import { bankRecordsOf } from './roster';

const SETTLE_MS = 400;

/** For a screen that adds up a company's money: tells it once the news of any of it have paused. */
export function followMoney(company: number, signal: AbortSignal, onNews: () => unknown): void {
  const soon = debounced(signal, SETTLE_MS, onNews);
  until(
    signal,
    bridge.onMoneyChanged((id) => bankRecordsOf(company).includes(id) && soon()),
  );
}
