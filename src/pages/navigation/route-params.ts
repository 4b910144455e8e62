import { isPositiveInteger } from '#shared/values';
import type { MountContext } from './modules';

type Opened = Pick<MountContext, 'mcId' | 'params'>;

/** The bank from whose tab the person came, when it is not the company's primary one. */
export function bankOnScreen({ mcId, params }: Opened): number | undefined {
  const bank = Number(params.bank);
  return isPositiveInteger(bank) && bank !== mcId ? bank : undefined;
}

/** Where the budget opens. A head of department starts on their own. */
export function budgetOpening({ params }: Opened, seatDept: string | null) {
  const { view, fy, dept = seatDept ?? undefined, charter, costs } = params;
  return { view, fy: Number(fy) || undefined, dept, charter, costs: costs !== undefined };
}
