/**
 * The way into the engine for runs and previews: a company's contract, a month and its one-off items. The month decides
 * which version of the contract's pack holds, as the law does.
 */
import { ITEM_KINDS, isDeductionKind, ONE_OFF_DETAIL } from '#shared/payroll/pay-items';
import type { Contract, PayItem } from '#shared/payroll/records';
import { oneOf } from '#shared/values';
import { packOfMonth, verificationFor } from '../rules/verification';
import { fromCents } from './cents';
import { computePayslip } from './payslip';
import { type Computation, type OneOff, PayrollRulesError, type Terms } from './records';

type Item = Pick<PayItem, 'id' | 'kind' | 'label' | 'amount' | 'taxable'>;

/**
 * The kind is asked first, so a deduction stays one whatever its taxable flag says.
 */
function listOf({ kind, taxable }: Item): keyof OneOff {
  if (isDeductionKind(kind)) return 'deductions';
  return taxable ? 'taxableExtras' : 'nonTaxableExtras';
}

/**
 * Gives each item a code of its kind and id, such as BONUS_1, by which itemsIn finds it again
 * among the payslip's lines.
 */
export function oneOffFor(items: readonly Item[]): OneOff {
  const oneOff: OneOff = { taxableExtras: [], nonTaxableExtras: [], deductions: [] };
  for (const item of items) {
    oneOff[listOf(item)].push({
      label: item.label,
      amount: item.amount,
      code: `${item.kind.toUpperCase()}_${item.id}`,
    });
  }
  return oneOff;
}

/** The items that went into a computation. */
export function itemsIn({ lines }: Pick<Computation, 'lines'>): Item[] {
  return lines.flatMap(({ code, label, amountCents, detail }) => {
    // The name may itself hold underscores, as only the digits after the last one are the id.
    // Lines of the pack and the contract drop out when their code has another shape or its name is
    // no item kind.
    const [, name = '', id] = /^(\w+)_(\d+)$/.exec(code) ?? [];
    const kind = oneOf(name.toLowerCase(), ITEM_KINDS);
    const taxable = detail === ONE_OFF_DETAIL.taxable;
    // The amount is the one paid, after rounding to what the currency allows.
    return kind ? [{ id: Number(id), kind, label, amount: fromCents(amountCents), taxable }] : [];
  });
}

/**
 * Throws PayrollRulesError when the contract names no pack or none is found for the month.
 */
export function computeFor(
  mcId: number,
  contract: Terms & Pick<Contract, 'rulePack'>,
  period: string,
  items: readonly Item[] = [],
): Computation {
  const { rulePack, ...terms } = contract;
  if (!rulePack) throw new PayrollRulesError('No rule pack chosen for this contract');
  const pack = packOfMonth(mcId, rulePack, period);
  if (!pack) throw new PayrollRulesError(`Rule pack ${rulePack} is not available in this build`);
  // Asked for the pack that the month gave, by its id and version. A missing verification is not
  // refused here but in computePayslip, and only if the pack requires one.
  const verified = verificationFor(mcId, pack.id, pack.version) !== null;
  return computePayslip(pack, { ...terms, oneOff: oneOffFor(items) }, period, { verified });
}
