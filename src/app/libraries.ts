// With this one module the browser loads the libraries that every screen is made with: they come in one file.
import '#/platform/root';
