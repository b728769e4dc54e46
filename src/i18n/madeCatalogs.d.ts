/** Generated from the English texts by the build (scripts/texts/textIds.mjs). */
declare module 'virtual:catalogs/*' {
  const catalog: Readonly<Record<string, string>>;
  export default catalog;
}
