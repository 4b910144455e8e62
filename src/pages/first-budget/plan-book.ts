/** One year's plan while it is edited. Saves go out one after another, each built on the plan that the last one left. */
import { bridge } from '#pages/kit/bridge';
import type { Edit, Plan } from './model';

export interface PlanBook {
  /** Null until the year has been read. */
  plan: Plan | null;
  /** Answers once this edit is stored, and rejects with the sentence of a refusal, which leaves the other edits alone. */
  save(edit: Edit): Promise<void>;
  isSaving(): boolean;
}

export function planBook(mcId: number): PlanBook {
  let last: Promise<unknown> = Promise.resolve();
  let underWay = 0;

  async function store(edit: Edit): Promise<void> {
    const { plan: opened } = book;
    if (opened) book.plan = await bridge.budgetSavePlan(mcId, { ...opened, lines: edit(opened.lines), opened });
  }

  const book: PlanBook = {
    plan: null,
    save(edit) {
      underWay += 1;
      const saved = last
        .then(() => store(edit))
        .finally(() => {
          underWay -= 1;
        });
      last = saved.catch(() => null);
      return saved;
    },
    isSaving: () => underWay > 0,
  };
  return book;
}
