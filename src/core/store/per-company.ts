import type { Sender } from '#bridge/operations';
import { primaryOf } from './companies';

/**
 * Marks an operation as per company. A company's shared records are kept under its primary managed
 * client, while a page may call with the id of any of its banks; so a first argument that is a
 * number is replaced by the primary's id. Anything else passes unchanged.
 */
export function perCompany<Rest extends unknown[], Answer>(
  handler: (sender: Sender, id: number, ...rest: Rest) => Answer,
): (sender: Sender, id: number, ...rest: Rest) => Answer {
  return (sender, id, ...rest) => handler(sender, typeof id === 'number' ? primaryOf(id) : id, ...rest);
}
