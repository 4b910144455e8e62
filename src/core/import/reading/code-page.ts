/** Which of Windows' code pages a text is in: the one of Western Europe, or the one in use from Poland to Croatia. */

export type CodePage = 'cp1252' | 'cp1250';

type Sound = 'vowel' | 'consonant' | null;

const EVERY_BYTE = Uint8Array.from({ length: 256 }, (_, byte) => byte);

/** Null for what is no letter. */
function soundOf(character: string): Sound {
  if (!/\p{L}/u.test(character)) return null;
  return /^[aeiouyæœø]/i.test(character.normalize('NFD')) ? 'vowel' : 'consonant';
}

function soundsIn(label: string): Sound[] {
  return [...new TextDecoder(label).decode(EVERY_BYTE)].map(soundOf);
}

const WESTERN = soundsIn('windows-1252');
const CENTRAL = soundsIn('windows-1250');

function pageOfLetter(byte: number, neighbours: readonly number[]): CodePage | null {
  if (WESTERN[byte] === null && CENTRAL[byte] !== null) {
    return neighbours.every((each) => WESTERN[each]) ? 'cp1250' : null;
  }
  if (WESTERN[byte] !== 'vowel' || CENTRAL[byte] !== 'consonant') return null;
  const sounds = neighbours.map((each) => (WESTERN[each] === CENTRAL[each] ? WESTERN[each] : null));
  const vowels = sounds.filter((sound) => sound === 'vowel').length;
  const consonants = sounds.filter((sound) => sound === 'consonant').length;
  if (vowels > 0 && vowels === consonants) return null;
  return vowels > consonants ? 'cp1250' : 'cp1252';
}

/**
 * The same byte is the è of "crème" and the č of "Čačić". Vowels stand among consonants and consonants among vowels, so
 * each such letter speaks for one of the two.
 */
export function codePageOf(bytes: Uint8Array): CodePage {
  let central = 0;
  bytes.forEach((byte, at) => {
    if (byte < 0x80) return;
    const page = pageOfLetter(byte, [bytes[at - 1] ?? 0, bytes[at + 1] ?? 0]);
    if (page) central += page === 'cp1250' ? 1 : -1;
  });
  return central > 0 ? 'cp1250' : 'cp1252';
}
