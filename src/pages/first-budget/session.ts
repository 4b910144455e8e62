/** The year on screen: its reads, and the saves of its plan. */
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { debounced } from '#pages/kit/lifetime';
import { toast, toastError } from '#pages/kit/toast';
import { SECOND_MS } from '#shared/days';
import type { Panel } from './context';
import {
  type Edit,
  type Report,
  suggestedWords,
  usableSuggestions,
  withAnnual,
  withLineBack,
  withoutLine,
} from './model';
import { type PlanBook, planBook } from './plan-book';

const UNDO_MS = 12 * SECOND_MS;

type Granularity = Report['granularity'];

interface Year extends Pick<Panel, 'typed' | 'open'> {
  fy: number;
  book: PlanBook;
  /** Null until the first read, and after one that failed. */
  report: Report | null;
}

/** What the session has drawn. */
interface View {
  signal: AbortSignal;
  /** A read has begun; with nothing known yet, the view says so. */
  reading(): void;
  landed(): void;
  failed(error: unknown): void;
  /** Replaces the status line. */
  say(...words: (string | HTMLElement)[]): void;
}

export type Session = ReturnType<typeof budgetSession>;

export function budgetSession(mcId: number, firstYear: number, view: View) {
  const { signal, say } = view;
  /** Another year starts anew, so that nothing of the one before reaches its plan. */
  const newYear = (fy: number): Year => ({
    fy,
    book: planBook(mcId),
    report: null,
    typed: new Map(),
    open: { note: null, split: null },
  });
  let year = newYear(firstYear);
  let granularity: Granularity = 'month';
  let newestRead = 0;
  let newestSave = 0;

  async function read(): Promise<void> {
    newestRead += 1;
    const [turn, shown] = [newestRead, year];
    const isWanted = () => turn === newestRead && !signal.aborted;
    view.reading();
    try {
      const report = await bridge.budgetReport(mcId, shown.fy, granularity);
      if (!isWanted()) return;
      shown.report = report;
      shown.book.plan = report.plan;
      for (const [category, { state }] of shown.typed) if (state === 'sent') shown.typed.delete(category);
      view.landed();
    } catch (error) {
      if (!isWanted()) return;
      shown.report = null;
      view.failed(error);
    }
  }

  /** The core tells of every change of a plan, our own included, and only another's is news. */
  async function follow(): Promise<void> {
    const shown = year;
    const stored = await bridge.budgetGetPlan(mcId, shown.fy);
    const isNews = JSON.stringify(stored.lines) !== JSON.stringify(shown.book.plan?.lines);
    if (isNews && shown === year && !shown.book.isSaving()) await read();
  }

  /** What was spent has changed. A save under way reads it itself. */
  async function followSpending(): Promise<void> {
    if (!year.book.isSaving()) await read();
  }

  async function save(edit: Edit, done: string): Promise<boolean> {
    newestSave += 1;
    // A read under way would bring the plan from before this edit.
    newestRead += 1;
    const [turn, edited] = [newestSave, year];
    const isNewest = () => turn === newestSave && edited === year && !signal.aborted;
    say('Saving…');
    const isSaved = await edited.book.save(edit).then(
      () => true,
      (error: unknown) => {
        toastError(error);
        return false;
      },
    );
    if (!isNewest()) return false;
    say(isSaved ? done : '');
    // After a refusal the fields go back to what is stored.
    if (!isSaved) edited.typed.clear();
    await read();
    return isSaved && isNewest();
  }

  const endOffer = debounced(signal, UNDO_MS, (offer: HTMLElement, words: string) => {
    if (offer.isConnected) say(words);
  });

  async function remove(category: string): Promise<void> {
    const edited = year;
    const lines = edited.book.plan?.lines ?? [];
    const at = lines.findIndex((line) => line.category === category);
    const line = lines[at];
    if (!line) return;
    const words = `${category} removed from the budget`;
    const isNewest = await save((rest) => withoutLine(rest, category), words);
    if (!isNewest || edited !== year) return;
    const offer = linkButton('Undo', () => {
      offer.disabled = true;
      return save((rest) => withLineBack(rest, line, at), `${category} is back in the budget`);
    });
    say(words, ' · ', offer);
    endOffer(offer, words);
  }

  async function suggest(): Promise<void> {
    const asked = year;
    const suggestions = await bridge.budgetSuggest(mcId, asked.fy);
    if (asked !== year || !asked.book.plan) return;
    if (suggestions.length === 0) return toast('No categorised spend in the previous 12 months to suggest from');
    const kept = usableSuggestions(suggestions, asked.book.plan.lines);
    if (kept.length === 0) return toast('Every suggested category already has a budget — nothing overwritten');
    const fill: Edit = (lines) =>
      usableSuggestions(kept, lines).reduce(
        (filled, { category, annualCents }) => withAnnual(filled, category, annualCents),
        [...lines],
      );
    await save(fill, suggestedWords(kept));
  }

  return {
    year: () => year,
    read,
    follow,
    followSpending,
    save,
    remove,
    suggest,
    showYear(fy: number): Promise<void> {
      year = newYear(fy);
      say();
      return read();
    },
    showPeriods(chosen: Granularity): Promise<void> {
      granularity = chosen;
      return read();
    },
  };
}
