/** Provisioning's fixed words. */
import { DEPARTMENTS, type Department } from '#shared/budget/heads';
import { isKeyOf } from '#shared/values';

export const DEPT_WORDS: Readonly<Record<Department, string>> = {
  galley: 'Galley',
  interior: 'Interior',
  deck: 'Deck',
  engineering: 'Engineering',
  bridge: 'Bridge',
};

export const DEPT_CHOICES = DEPARTMENTS.map((value) => ({ value, label: DEPT_WORDS[value] }));

/** A department that this version does not know is shown as it came. */
export function deptWord(dept: string | null | undefined): string {
  return isKeyOf(dept, DEPT_WORDS) ? DEPT_WORDS[dept] : (dept ?? '');
}

/** Who is told when money leaves a department's line. */
export const TOLD: Readonly<Record<Department, string>> = {
  galley: 'the chef',
  interior: 'the chief stew',
  deck: 'the bosun',
  engineering: 'the chief engineer',
  bridge: 'the captain',
};

export const LANGUAGE_WORDS = { fr: 'French', it: 'Italian', es: 'Spanish', en: 'English' };

/** How an order is paid. */
export const PAY = {
  on_account: 'on account',
  card: 'card',
  cash: 'cash',
  apa_cash: 'APA cash',
  proforma: 'pro-forma',
};

/** How an order went to its supplier. */
export const VIA = {
  email: 'e-mail',
  pdf: 'PDF',
  whatsapp: 'WhatsApp',
  phone: 'phone',
  in_person: 'in person',
  other: 'another way',
};

/** The steps that every order passes through. */
export const STEP_LIST = [
  ['draft', 'Draft'],
  ['submitted', 'Submitted'],
  ['approved', 'Approved'],
  ['sent', 'Sent'],
  ['received', 'Received'],
  ['billed', 'Billed'],
] as const;

/** Each state's place among the steps. An order that was rejected or cancelled has none. */
export const RANK = {
  draft: 0,
  quoting: 0,
  submitted: 1,
  approved: 2,
  sent: 3,
  confirmed: 3,
  part_received: 4,
  received: 4,
  billed: 5,
  closed: 6,
};

const PACK_WORDS = { btl: 'case', pc: 'box', kg: 'crate' };

/** "1 case = 6 btl" */
export function packSizeWords(size: number, unit: string | null): string {
  const pack = isKeyOf(unit, PACK_WORDS) ? PACK_WORDS[unit] : 'pack';
  return `1 ${pack} = ${size} ${unit ?? ''}`.trim();
}

/** One and several. */
export const UNIT_WORDS = {
  btl: ['bottle', 'bottles'],
  pc: ['piece', 'pieces'],
  kg: ['kilo', 'kilos'],
  case: ['case', 'cases'],
} as const;

/** The kinds of a stock count. */
export const KIND_WORDS = {
  opening: 'opening',
  scheduled: 'scheduled',
  quick: 'quick',
  charter_start: 'start of charter',
  charter_end: 'end of charter',
};

/** What is missing for one of these reasons is a stock loss. */
export const WASTE = ['broken', 'corked', 'expired', 'damaged'] as const;
