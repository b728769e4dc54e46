/** Made from English by the build (scripts/texts/pseudoLocales.mjs). */
declare module 'virtual:catalogs/*' {
  const catalog: Readonly<Record<string, string>>;
  export default catalog;
}
