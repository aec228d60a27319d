import { PROMPT_LENGTHS } from '#shared/ai/background.ts'
import { t } from '#shared/language/translate.ts'
import type { BackgroundPrompt } from '#shared/records/ai.ts'
import { Choice } from '../ui/Choice.tsx'

interface PromptFieldsProps {
  /** Null before the first read. */
  input: BackgroundPrompt | null
  disabled: boolean
  onChange: (change: Partial<BackgroundPrompt>) => void
}

/** The fields that describe a background. Only their texts are sent. */
export function PromptFields({ input, disabled, onChange }: PromptFieldsProps) {
  const field = (name: keyof typeof PROMPT_LENGTHS) => ({
    className: 'field',
    maxLength: PROMPT_LENGTHS[name],
    value: input?.[name] ?? '',
    onChange: ({ target }: { target: { value: string } }) => onChange({ [name]: target.value }),
  })
  return (
    <fieldset className="made-prompt" disabled={disabled || !input}>
      <legend>{t('backgroundGenerator.veskContextToSendToAI')}</legend>
      <label className="is-wide">
        <span className="label">{t('backgroundGenerator.whatYouDoHere')}</span>
        <input {...field('purpose')} placeholder={t('backgroundGenerator.eGASpaceForWritingAndRevisingA')} />
      </label>
      <label>
        <span className="label">{t('backgroundGenerator.whenYouUsuallyWorkHere')}</span>
        <input {...field('time')} placeholder={t('backgroundGenerator.eGASunnyMorning')} />
      </label>
      <div>
        <span className="label">{t('backgroundGenerator.style')}</span>
        <Choice
          label={t('backgroundGenerator.style')}
          className="fill"
          value={input?.style ?? 'photo'}
          options={[
            { value: 'photo', label: t('backgroundGenerator.photo') },
            { value: 'illustration', label: t('backgroundGenerator.illustration') },
          ]}
          onChange={style => onChange({ style })}
        />
      </div>
      <label className="is-wide">
        <span className="label">{t('backgroundGenerator.mood')}</span>
        <textarea
          {...field('mood')}
          rows={3}
          placeholder={t('backgroundGenerator.eGARainyAfternoonALowDeskAnd')}
        />
      </label>
    </fieldset>
  )
}
