/** The maker's mark: two sails over the water, and the name drawn in strokes so that it needs no font. */
const LOGO_SVG = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 152 36">
<circle cx="18" cy="18" r="18" fill="#7B2342"/>
<path d="M19 6.5c4.7 4.4 7.2 10 7.5 16.5H19ZM16.8 11v12H9.5c1.4-4.5 3.8-8.5 7.3-12Z" fill="#fff"/>
<path d="M9 26.5c3-1.5 6-1.5 9 0s6 1.5 9 0" fill="none" stroke="#fff" stroke-width="1.4" stroke-linecap="round"/>
<g fill="none" stroke="#7B2342" stroke-width="1.9" stroke-linecap="round" stroke-linejoin="round">
<path d="M47 10.5h13M53.5 10.5v15M90 10.5v15h9.5M102 10.5l6.5 15 6.5-15M123 10.5v15M133 10.5v15M143.5 10.5l-10.5 9M137 16.2l7.5 9.3"/>
<circle cx="74" cy="18" r="7.8"/>
</g>
</svg>`;

export function logoB64(): string {
  return Buffer.from(LOGO_SVG).toString('base64');
}
