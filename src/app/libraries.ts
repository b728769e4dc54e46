// Imports the libraries that every screen needs, so that the browser loads them as one file.
import '#/platform/root';
