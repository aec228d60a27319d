const MIB = 1024 ** 2
const GIB = 1024 ** 3

/** Formats a file size, such as 1.5MiB. */
export const formatImageBytes = (bytes: number): string =>
  bytes >= GIB ? `${rounded(bytes / GIB)}GiB` : `${rounded(bytes / MIB)}MiB`

const rounded = (value: number) => Number(value.toFixed(2))
