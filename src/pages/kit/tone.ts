/** What a colour says. An element marked `data-tone` hands the colour to its styles as `--tone`. */
export type Tone = 'neutral' | 'ok' | 'warn' | 'bad' | 'busy' | 'accent';
