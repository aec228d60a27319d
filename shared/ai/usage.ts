import { refusal } from '../language/refusal.ts'
import type { AiUsage } from '../records/ai.ts'
import { fieldsOf, isInstant, isText, isTextUpTo } from '../records/reading.ts'

export function readAiUsage(value: unknown): AiUsage {
  const { enabled, limit, used, reserved, cost, quote, resetsAt, reason } = fieldsOf(value)
  const readable =
    typeof enabled === 'boolean' &&
    [limit, used, reserved, cost].every(isCredits) &&
    isQuote(quote) &&
    isInstant(resetsAt) &&
    (reason === null || isTextUpTo(reason, 300))
  if (!readable) throw refusal('couldNotCheckYourAIUsage')
  return value as AiUsage
}

export const isCredits = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0

export const isQuote = (value: unknown): value is string => isText(value) && /^[0-9a-f]{16}$/.test(value)

export const remainingCredits = ({ limit, used, reserved }: AiUsage): number =>
  Math.max(0, limit - used - reserved)

/** Whether the feature is on and the balance covers one request. */
export const canRequest = (usage: AiUsage): boolean => usage.enabled && remainingCredits(usage) >= usage.cost
