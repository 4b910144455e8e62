/** Registers write in capitals. These make their names and addresses fit to read. */

const COMPANY_SUFFIXES = new Set(
  `SRL S.R.L. SPA S.P.A. SAS S.A.S. SNC LTD LTD. LLC PLC GMBH AG SA S.A. SARL BV B.V. NV N.V. OY AB AS DOO D.O.O. KFT
   SL S.L. LDA INC INC. CO CO. LP LLP SE UAB MB SIA OÜ OOD EOOD`.split(/\s+/),
);

/**
 * "D'ANNUNZIO" becomes "d'Annunzio": the part after the apostrophe goes through this function
 * again and gets its own capital.
 */
function niceWord(word: string): string {
  const [, elided] = /^D'(\p{L}.*)$/u.exec(word) ?? [];
  return elided ? `d'${niceWord(elided)}` : word.charAt(0) + word.slice(1).toLowerCase();
}

function prettify(written: string, staysAsItIs: (word: string) => boolean): string {
  // One small letter anywhere shows that the text was not written in capitals alone, and it is
  // returned untouched.
  if (/\p{Ll}/u.test(written)) return written;
  const words = written.trim().split(/\s+/);
  return words.map((word) => (staysAsItIs(word) ? word : niceWord(word))).join(' ');
}

/**
 * A word counts as a company suffix when it matches the set exactly, dots included.
 */
export function niceName(name: string): string {
  return prettify(name, (word) => COMPANY_SUFFIXES.has(word));
}

/** Province codes and house numbers stay. */
export function niceAddress(address: string): string {
  return prettify(address, (word) => /^([A-Z]{2}$|\d)/.test(word));
}
