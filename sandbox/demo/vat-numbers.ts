/** The demo's traders are known to VIES. Otherwise the first check would put all their invoices in doubt. */
import type { Party } from '#sandbox/model/samples/parties';
import type { Sandbox } from '#sandbox/sandbox';
import { CHARTERERS, TRADERS } from './books/traders';

export function seedVatNumbers({ vies }: Sandbox): string[] {
  for (const { vatId, ...party } of Object.values<Party>({ ...TRADERS, ...CHARTERERS })) {
    if (vatId) vies.register({ ...party, vatId });
  }
  return [];
}
