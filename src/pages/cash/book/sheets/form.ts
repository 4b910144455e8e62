/** What the cash book's sheets share. */
import type { CashResult } from '#core/cash/book/client/request';
import type { CashBook, CashBox, CashMove } from '#core/cash/book/records';
import { el } from '#pages/kit/el';
import { amountInput } from '#pages/kit/field';
import { formSheet } from '#pages/kit/sheets/form';
import { answerOf, warned } from '../answers';

export interface BookDesk {
  mcId: number;
  book: CashBook;
  reload(): Promise<void>;
  /** Names the box that the next reload shows, and answers whether that is another. */
  choose(box: string): boolean;
}

export interface BoxDesk extends BookDesk {
  box: CashBox;
  /** Of the box, oldest first; none if they could not be read. */
  moves: readonly CashMove[];
}

type FormOptions = Parameters<typeof formSheet>[0];

/** `onSubmit` gets the same id on every try, so that a try whose answer was lost is not booked again by the next. */
export function cashSheet(
  options: Omit<FormOptions, 'onSubmit'> & { onSubmit(id: string): ReturnType<FormOptions['onSubmit']> },
): ReturnType<typeof formSheet> {
  const id = crypto.randomUUID();
  return formSheet({ width: 440, busyLabel: 'Sending…', ...options, onSubmit: () => options.onSubmit(id) });
}

/** Answers the sentence that keeps a sheet open, or null once the write is done. */
export async function send<Result>(
  desk: BookDesk,
  write: Promise<CashResult<{ result: Result; warning: string | null }>>,
  done?: (result: Result) => unknown,
): Promise<string | null> {
  const answer = await answerOf(write);
  if (!answer.ok) return answer.error;
  warned(answer);
  done?.(answer.result);
  void desk.reload();
  return null;
}

export function moneyInput(): HTMLInputElement {
  return amountInput({ placeholder: '0.00' });
}

/** A line that follows what is typed. */
export function liveLine(): HTMLElement {
  return el('p', { class: 'cb-live', 'aria-live': 'polite' });
}
