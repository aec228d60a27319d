/** The names of the marks that hold, for a class attribute. */
export const classes = (marks: Record<string, boolean>): string =>
  Object.keys(marks)
    .filter(name => marks[name])
    .join(' ')
