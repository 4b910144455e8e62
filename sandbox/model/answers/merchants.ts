/** Sorts merchants into categories by telling words in their names and narratives. */
import type { Category } from '#shared/categories';
import type { ModelAnswer } from '../prompt';

type Clues = [words: RegExp, category: Category][];

const MONEY_IN: Clues = [
  [/\bloan/i, 'Shareholder loan'],
  [/refund|reversal/i, 'Refunds'],
  [/funding|capital|top-up|holding|owner/i, 'Owner funding'],
  [/charter|invoice|\bapa\b/i, 'Charter & revenue'],
];

const MONEY_OUT: Clues = [
  [/\bloan/i, 'Shareholder loan'],
  [/\bfunding|capital contribution/i, 'Owner funding'],
  [/salar|wage|payroll|\bcrew/i, 'Payroll & crew'],
  [/fuel|diesel|bunker/i, 'Fuel & bunkering'],
  [/insur|p&i/i, 'Insurance'],
  [/shipyard|refit|repair|spare|engin/i, 'Maintenance & repairs'],
  [/\bmarch[eé] /i, 'Provisions & supplies'],
  [/marina|berth|mooring|harbour|\bport\b/i, 'Berthing & port'],
  [/provision|chandler|stores/i, 'Provisions & supplies'],
  [/manage|agen[ct]|broker/i, 'Agency & management'],
  [/\blaw|legal|accountan|audit|survey|regist|consult/i, 'Professional services'],
  [/telecom|satellite|internet|mobile|electricity/i, 'Utilities & telecom'],
  [/software|subscription|cloud/i, 'Subscriptions & software'],
  [/airline|airways|flight|hotel|taxi|car hire|\brail/i, 'Travel & transport'],
  [/restaurant|konoba|caf[eé]|\bbar\b|bakery|market/i, 'Food & dining'],
  [/shop|store|uniform|electronics/i, 'Shopping & retail'],
  [/\btax|customs|\bvat\b|dut(y|ies)/i, 'Taxes & duties'],
];

export function categoryByClues(words: string, isMoneyIn: boolean): Category {
  return (isMoneyIn ? MONEY_IN : MONEY_OUT).find(([pattern]) => pattern.test(words))?.[1] ?? 'Other';
}

function classify(line: string, owners: readonly string[], sisters: readonly string[]) {
  const [key = '', direction, payer = '', sample = ''] = line.split(' | ');
  const isMoneyIn = direction === 'IN';
  if (sisters.includes(payer) && !/invoice/i.test(sample)) {
    const category = categoryByClues(sample, isMoneyIn);
    return { key, category: category === 'Other' ? 'Owner funding' : category };
  }
  const isOwners = isMoneyIn && owners.includes(payer);
  return { key, category: isOwners ? 'Owner funding' : categoryByClues(line.replace('[INVOICE]', ''), isMoneyIn) };
}

/** Those to whom the company belongs, or its sisters. */
function namesIn(system: string, sentence: RegExp): string[] {
  const [, named = ''] = sentence.exec(system) ?? [];
  return [...named.matchAll(/"([^"]+)"/g)].flatMap(([, name]) => name ?? []);
}

export const merchantsAnswer: ModelAnswer = {
  name: 'merchants',
  matches: ({ system }) => system.includes('EXACTLY ONE category from this list'),
  answer: ({ system, text }) => {
    const owners = namesIn(system, /which belongs to (.+?)\. Money in/);
    const sisters = namesIn(system, /Of the same group as the account owner: (.+?)\. Money to/);
    const lines = text.split('\n').slice(1);
    return JSON.stringify(lines.map((line) => classify(line, owners, sisters)));
  },
};
