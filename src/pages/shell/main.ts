import '#pages/kit/kit.css';
import { boot } from './boot';

// A module script runs once the document is parsed.
void boot();
