import { createHmac, timingSafeEqual } from 'node:crypto'

export interface Claims {
  sub: string
  aud: string
  iat: number
  exp: number
  [claim: string]: unknown
}

export type TokenFault = 'malformed' | 'forged' | { missing: string }

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
const sign = (text: string, secret: string) => createHmac('sha256', secret).update(text).digest()

export function makeToken(claims: Record<string, unknown>, secret: string): string {
  const text = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`
  return `${text}.${sign(text, secret).toString('base64url')}`
}

/** The claims of a token that this cloud signed. Each service checks whether they are still valid. */
export function readToken(token: string, secret: string): Claims | TokenFault {
  const [head, body, signature, ...rest] = token.split('.')
  if (!head || !body || !signature || rest.length) return 'malformed'
  let claims: Record<string, unknown>
  try {
    claims = JSON.parse(Buffer.from(body, 'base64url').toString())
  } catch {
    return 'malformed'
  }
  const expected = sign(`${head}.${body}`, secret)
  const given = Buffer.from(signature, 'base64url')
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return 'forged'
  for (const name of ['sub', 'iat', 'exp', 'aud']) if (claims[name] === undefined) return { missing: name }
  return claims as Claims
}

export const isClaims = (read: Claims | TokenFault): read is Claims =>
  typeof read === 'object' && 'sub' in read

export const bearer = (authorization = '') => authorization.replace(/^(Bearer|Token) /i, '')
