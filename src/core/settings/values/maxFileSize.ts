/** Gigabytes of 1024 MiB; 0 is no limit. */
export const MAX_FILE_SIZE_OPTIONS_GB = [0, 5, 8, 10, 15, 20] as const;
type MaxFileSizeGb = (typeof MAX_FILE_SIZE_OPTIONS_GB)[number];

export function normalizeMaxFileSizeGb(value: unknown): MaxFileSizeGb {
  return MAX_FILE_SIZE_OPTIONS_GB.find((option) => option === value) ?? 0;
}
