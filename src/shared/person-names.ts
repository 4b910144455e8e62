/** By what people are known again, however papers and banks write their names. */
import { folded, oneSpelling } from './text';

export function namesIn(fullName: string): string[] {
  return oneSpelling(folded(fullName).replace(/['’]/g, '')).match(/\p{L}+/gu) ?? [];
}

/** Many banks add a title or whoever else holds the account, and either may leave out a middle name. */
export function nameOnePerson(one: string, other: string): boolean {
  const [fewer = [], more = []] = [namesIn(one), namesIn(other)].sort((a, b) => a.length - b.length);
  return fewer.length > 1 && fewer.every((name) => more.includes(name));
}
