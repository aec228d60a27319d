import { Refused } from '../cloud/http.ts'

/** The body of an error answer of Google's APIs. */
export const googleError = (code: number, reason: string, message: string) => ({
  error: { code, message, errors: [{ domain: 'global', reason, message }] },
})

export const refused = (status: number, reason: string, message: string) =>
  new Refused(status, googleError(status, reason, message))

export const invalid = (message: string) => refused(400, 'invalid', message)
export const notFound = () => refused(404, 'notFound', 'Not Found')
export const deleted = () => refused(410, 'deleted', 'Resource has been deleted')
export const emptyRange = () => refused(400, 'timeRangeEmpty', 'The specified time range is empty.')
