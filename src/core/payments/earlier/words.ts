/** How earlier payments are told in words. */
import { capitalize, joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { shortDayText } from '#shared/written-days';
import { money2FromUnits } from '#shared/written-money';
import type { EarlierPayment } from './payment';
import { isSameSum, type Paying } from './same-invoice';

const VERBS: Record<EarlierPayment['standing'], string> = {
  paid: 'was paid',
  open: 'is being paid',
  asked: 'waits for the owner',
  declined: 'was declined by the owner',
  unsure: 'was cancelled and may have been paid',
  unheard: 'was begun and may have been paid',
  requested: 'waits for the owner',
  kept: 'may have been kept back',
};
/** Nobody would read a longer list. */
const MOST_TOLD = 4;
const MOST_LETTERS = 60;

function oneOf({ standing, isCredit, amount, currency, day, how, to, words }: EarlierPayment): string {
  const word = isOneOf(standing, ['asked', 'requested']) ? 'since' : 'on';
  const verb = isCredit ? 'was credited' : VERBS[standing];
  const when = day && `${word} ${shortDayText(day)}`;
  const written = words && `(“${words.length > MOST_LETTERS ? `${words.slice(0, MOST_LETTERS).trim()}…` : words}”)`;
  return joinPresent([money2FromUnits(amount, currency), to && `to ${to}`, verb, how, when, written], ' ');
}

/**
 * Such as "€600.00 was paid from Wise on 12 Jun 2026, €580.00 is being paid from Revolut Business on 15 Jun 2026". Of many payments, only
 * those are listed that are the likeliest to be for what is owed.
 */
export function earlierWords(earlier: readonly EarlierPayment[], owed: Paying): string {
  const likelihood = (each: EarlierPayment) => (each.isMerelyAlike ? 0 : 2) + (isSameSum(each, owed) ? 1 : 0);
  const likeliest = earlier.toSorted((one, other) => likelihood(one) - likelihood(other)).slice(-MOST_TOLD);
  const told = earlier.filter((each) => likeliest.includes(each)).map(oneOf);
  if (earlier.length > MOST_TOLD) told.push(`and ${earlier.length - MOST_TOLD} more`);
  return capitalize(told.join(', '));
}
