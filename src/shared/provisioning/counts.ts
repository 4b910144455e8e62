/** Which of a count's differences somebody must approve before they move stock. */
import type { CountBody, CountLine, ItemBody } from './records';

export function differingLines({ lines }: CountBody): CountLine[] {
  return lines.filter((line) => line.counted_milli !== line.expected_milli);
}

/** By its content alone, whether it has been approved since or not. */
export function countNeedsApproval(count: CountBody, itemOf: (item: string) => { body: ItemBody } | null): boolean {
  return count.kind !== 'opening' && differingLines(count).some(({ item }) => itemOf(item)?.body.high_value);
}
