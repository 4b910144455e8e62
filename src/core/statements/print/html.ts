/** Printed pages hold what banks and suppliers wrote, so markup is only ever made by a template that escapes. */
import { escapeHtml } from '#shared/text';

/** Finished markup. Construct it directly only from text of our own, such as a style sheet or a drawn code. */
export class Html {
  readonly markup: string;

  constructor(markup: string) {
    this.markup = markup;
  }
}

/** Texts and numbers are escaped; `null`, `undefined` and `false` print nothing. */
export type Content = Html | string | number | null | undefined | false | readonly Content[];

export function toMarkup(content: Content): string {
  if (content === null || content === undefined || content === false) return '';
  if (typeof content !== 'object') return escapeHtml(String(content));
  return content instanceof Html ? content.markup : content.map(toMarkup).join('');
}

export function html(literals: TemplateStringsArray, ...values: Content[]): Html {
  return new Html(literals.map((literal, place) => literal + toMarkup(values[place])).join(''));
}

/** A block of that class around the content, or nothing when there is no content. */
export function block(className: string, content: Content): Html | null {
  const inner = html`${content}`;
  return inner.markup ? html`<div class="${className}">${inner}</div>` : null;
}
