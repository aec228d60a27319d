/** Joins the names whose value is true, for `className`. */
export const classes = (marks: Record<string, boolean>): string =>
  Object.keys(marks)
    .filter(name => marks[name])
    .join(' ')
