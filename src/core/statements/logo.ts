import { COMB, CUP } from '#shared/thistle';

/** The maker's mark: the thistle, and the name drawn in strokes so that it needs no font. */
const LOGO_SVG = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 152 36">
<circle cx="18" cy="18" r="18" fill="#7B2342"/>
<g transform="translate(6 5.5)">
<path d="${COMB}" fill="none" stroke="#fff" stroke-width="1.4" stroke-linecap="round"/>
<path d="${CUP}" fill="#fff"/>
</g>
<g fill="none" stroke="#7B2342" stroke-width="1.9" stroke-linecap="round" stroke-linejoin="round">
<path d="M47 10.5h13M53.5 10.5v15M90 10.5v15h9.5M102 10.5l6.5 15 6.5-15M123 10.5v15M133 10.5v15M143.5 10.5l-10.5 9M137 16.2l7.5 9.3"/>
<circle cx="74" cy="18" r="7.8"/>
</g>
</svg>`;

export function logoB64(): string {
  return Buffer.from(LOGO_SVG).toString('base64');
}
