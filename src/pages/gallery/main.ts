/** Every control of the kit and every kind of chart on one page, for looking at. The app never opens it. */
import '#pages/kit/kit.css';
import './gallery.css';
import { SunMoon } from 'lucide';
import { wordMark } from '#pages/kit/brand';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { page, pageHeader, spacer } from '#pages/kit/layout';
import { initModalKeys } from '#pages/kit/modal-keys';
import { confirmLeaving } from '#pages/kit/sheets/ask';
import { type Surface, windowSurface } from '#pages/kit/surfaces';
import { initTheme, toggleNightDay } from '#pages/kit/theme';
import { initUnsaved } from '#pages/kit/unsaved';
import { blocksSection } from './blocks';
import { cashSection } from './cash';
import { chartsSection } from './charts';
import { controlsSection } from './controls';
import { dataSection } from './data';
import { feedbackSection } from './feedback';
import { homesSection } from './homes';
import { layersSection } from './layers';
import { paymentsSection } from './payments';
import { screensSection } from './screens';
import { shellSection } from './shell';

/**
 * What the sidebar, the header and the address need to know about one section. draw is handed the
 * surface, but a section that needs nothing from it may leave the parameter out.
 */
interface Section {
  id: string;
  title: string;
  subtitle: string;
  draw(surface: Surface): Content;
}

/**
 * The type demands at least one entry, so SECTIONS[0] is a Section and never undefined, which the
 * fallback in showGallery relies on. The ids go into the address and are looked up with find, so
 * of two equal ids the second could not be reached. The order here is the order of the links.
 */
const SECTIONS: [Section, ...Section[]] = [
  { id: 'controls', title: 'Controls', subtitle: 'Buttons, fields and choices.', draw: controlsSection },
  { id: 'data', title: 'Data', subtitle: 'Figures, tables, lists and facts.', draw: dataSection },
  {
    id: 'feedback',
    title: 'Feedback',
    subtitle: 'Banners, progress, steps and the states of a screen.',
    draw: feedbackSection,
  },
  { id: 'layers', title: 'Layers', subtitle: 'Sheets, drawers, menus and messages.', draw: layersSection },
  { id: 'screens', title: 'Screens', subtitle: 'A screen drawn from a record of nodes.', draw: screensSection },
  { id: 'blocks', title: 'Blocks', subtitle: 'A screen drawn from blocks of finished texts.', draw: blocksSection },
  { id: 'charts', title: 'Charts', subtitle: 'Lines, columns, bars and their tables.', draw: chartsSection },
  { id: 'shell', title: 'Shell', subtitle: 'The welcome stage and the sheets of the main window.', draw: shellSection },
  { id: 'homes', title: 'Homes', subtitle: 'The cards of each role’s first screen.', draw: homesSection },
  { id: 'payments', title: 'Payments', subtitle: 'Payment requests and QR codes.', draw: paymentsSection },
  {
    id: 'cash',
    title: 'Owner’s cash',
    subtitle: 'Cash and funding requests in the view-only edition.',
    draw: cashSection,
  },
];

/**
 * Marks the current link by comparing objects, so shown has to be an entry of SECTIONS itself and
 * not a copy. The links are ordinary addresses: choosing one loads the page anew, and no section
 * has to be cleared away.
 */
function sidebar(shown: Section): HTMLElement {
  const links = SECTIONS.map((section) =>
    el('a', { href: `?section=${section.id}`, 'aria-current': section === shown ? 'page' : undefined }, section.title),
  );
  const theme = button('Night or Day', { kind: 'quiet', icon: SunMoon, onClick: toggleNightDay });
  return el('nav', { 'aria-label': 'Gallery' }, wordMark({ edition: 'Thistlecomb' }), links, spacer(), theme);
}

function showGallery(): void {
  const wanted = new URLSearchParams(location.search).get('section');
  // A missing parameter gives null and an unknown one matches nothing; both fall back to the first
  // section. "?section=data" opens Data, and a bare address opens Controls.
  const section = SECTIONS.find(({ id }) => id === wanted) ?? SECTIONS[0];
  const main = el('main');
  // main is put into the document before the surface is made on it, so the sections draw into an
  // element that is already on the page.
  document.body.replaceChildren(el('div', { class: 'gallery' }, sidebar(section), main));
  const surface = windowSurface({
    host: main,
    actions: el('div'),
    setTitle: (title) => {
      document.title = title;
    },
    // Goes to the same page with an empty query, so closing any section leads back to the first
    // one.
    close: () => location.assign('?'),
  });
  // Set before draw runs, so a section that sets a title of its own while drawing has the last
  // word.
  surface.setTitle(`${section.title} · Gallery`);
  surface.root.append(page({}, pageHeader(section), section.draw(surface)));
}

// The theme, the modal keys and the guard for unsaved changes are set up before anything is drawn,
// so the sections find them in place. confirmLeaving is passed in as the question that the guard
// can ask.
initTheme();
initModalKeys();
initUnsaved(confirmLeaving);
showGallery();
