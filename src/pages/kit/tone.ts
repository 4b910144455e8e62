/** What a colour says. An element marked `data-tone` hands the colour to its styles as `--tone`. */
export type Tone = 'neutral' | 'ok' | 'warn' | 'bad' | 'busy' | 'accent';

const TONES = new Map<string, Tone>(
  Object.entries({
    ok: 'ok',
    good: 'ok',
    success: 'ok',
    warn: 'warn',
    bad: 'bad',
    error: 'bad',
    accent: 'accent',
    wine: 'accent',
    rose: 'accent',
    busy: 'busy',
    info: 'busy',
    blue: 'busy',
    neutral: 'neutral',
    line: 'neutral',
    outline: 'neutral',
    mute: 'neutral',
  } as const),
);

/** The tone that a word table's own name for it stands for. */
export function toneOf(word: string | null | undefined, otherwise: Tone = 'neutral'): Tone {
  return TONES.get(word ?? '') ?? otherwise;
}
