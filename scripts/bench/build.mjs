/**
 * Reports the build time that the runner measured, without building again.
 */
export default async ({ buildMs }) => [['Building the page', buildMs, 'ms']];
