import { roleWord } from '#shared/role-words';
import { joinPresent } from '#shared/text';
import type { BudgetContext } from '../frame/context';
import { personName } from '../words/people';

export function mayEdit({ st, readOnly }: BudgetContext): boolean {
  return st.can.edit && !readOnly;
}

/** "Elena Marsh, captain"; null until the company's people are known. */
export function editorWords(ctx: BudgetContext): string | null {
  const name = personName(ctx, ctx.st.me);
  return name && joinPresent([name, roleWord(ctx.st.role)], ', ');
}
