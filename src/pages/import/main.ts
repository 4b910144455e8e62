/*
 * Loads the kit's styles and starts the import page.
 */
import '#pages/kit/kit.css';
import { startImportPage } from './window';

void startImportPage();
