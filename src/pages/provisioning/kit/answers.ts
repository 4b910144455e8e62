/** What a form does with the answer to its change. */
import { toast } from '#pages/kit/toast';
import { settle } from '#pages/kit/unsaved';
import type { ProvContext } from '../frame/context';

type Answer = { ok: boolean; error?: string } | null | undefined;

/** Says what was done, and shows it. */
export function done(ctx: Pick<ProvContext, 'page' | 'reload'>, said: string): Promise<void> {
  toast(said);
  settle(ctx.page);
  return ctx.reload();
}

/** Whether the change was refused, which is then shown. */
export function failed<Given extends Answer>(answer: Given, fallback: string): answer is Exclude<Given, { ok: true }> {
  if (answer?.ok) return false;
  toast(answer?.error || fallback, { tone: 'error' });
  return true;
}
