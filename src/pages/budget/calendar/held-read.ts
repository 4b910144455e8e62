import { ipcErrorText } from '#pages/kit/format';
import { getOrCreate } from '#shared/collections';
import type { BudgetContext } from '../frame/context';
import { isNews, keptRead, perView } from '../frame/kept-reads';

/** Both are null until the first answer. */
export type Held<Answer> = { answer: Answer | null; error: string | null };

/**
 * A kept read of one fiscal year, or of what else the key names, for a page that is drawn without waiting for it and
 * painted again when it lands. After a reload the last answer stands until the new one is there.
 */
export function heldRead<Answer, Key extends string | number = number>(
  read: (ctx: BudgetContext, key: Key) => Promise<Answer>,
): (ctx: BudgetContext, key: Key) => Held<Answer> {
  const kept = keptRead(read);
  const heldIn = perView(() => new Map<Key, Held<Answer> & { asked?: Promise<Answer> }>());
  return (ctx, key) => {
    const { ui } = ctx;
    const held = getOrCreate(heldIn(ctx), key, () => ({ answer: null, error: null }));
    const asked = kept(ctx, key);
    if (held.asked === asked) return held;

    held.asked = asked;
    const land = (outcome: Held<Answer>) => {
      if (held.asked !== asked || ctx.ui !== ui) return;
      const { answer, error } = held;
      Object.assign(held, outcome);
      if (isNews(outcome, { answer, error })) ctx.paint();
    };
    asked.then(
      (answer) => land({ answer, error: null }),
      (failure: unknown) => land({ answer: null, error: ipcErrorText(failure) }),
    );
    return held;
  };
}
