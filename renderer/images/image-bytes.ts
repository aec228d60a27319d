const MIB = 1024 ** 2
const GIB = 1024 ** 3

/** A size as it is written beside pictures: 1.5MiB. */
export const formatImageBytes = (bytes: number): string =>
  bytes >= GIB ? `${rounded(bytes / GIB)}GiB` : `${rounded(bytes / MIB)}MiB`

const rounded = (value: number) => Number(value.toFixed(2))
