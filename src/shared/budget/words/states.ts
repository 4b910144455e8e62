/** The short words for a line's state, a share against its usual range, a person and a decision. */
import { isKeyOf } from '#shared/values';
import { say, word } from './fill';
import { WORDS } from './table';

const TROUBLED: readonly string[] = ['over', 'over_once_paid', 'will_be_over', 'unbudgeted'];

/** Whether the budget calls the line "On plan". One that is over never is, though the rest of its year is projected so. */
export function isOnPlan({ state, projection }: { state: string; projection?: { rule: string } | null }): boolean {
  return projection?.rule === 'on_plan' && !TROUBLED.includes(state);
}

export function stateWord({ state, projection }: { state: string; projection?: { rule: string } | null }): string {
  if (projection?.rule === 'on_plan') return WORDS.states.on_plan;
  return state !== 'about' && isKeyOf(state, WORDS.states) ? WORDS.states[state] : state;
}

type UsualRange = { min_bp: number; max_bp: number };
type UsualSide = keyof typeof WORDS.week;

export function usualSide(bp: number, range: UsualRange | null | undefined): UsualSide | null {
  if (!range) return null;
  if (bp < range.min_bp) return 'below';
  return bp > range.max_bp ? 'above' : 'inside';
}

export function usualWords(side: UsualSide | null | undefined, range: UsualRange | null | undefined): string | null {
  return side && range ? say(`week.${side}`, range) : null;
}

/** "the captain", "the chef" or "a crew member". */
export function whoWords(role: string | null | undefined, dept?: string | null, lead?: boolean | null): string {
  const { lead: leads, ...roles } = WORDS.people;
  if (!role || role === 'crew') return lead && isKeyOf(dept, leads) ? leads[dept] : roles.crew;
  return isKeyOf(role, roles) ? roles[role] : `the ${role.replaceAll('_', ' ')}`;
}

export function decideWord(key: keyof typeof WORDS.decide): string {
  return word(`decide.${key}`);
}

/** What the amounts of a budget and of what is spent on it hold. */
export const VAT_WORDS = 'gross, VAT included';
