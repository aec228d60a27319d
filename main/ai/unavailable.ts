/** What every AI feature answers while no server offers it. */
export const aiUnavailable = async (): Promise<never> => {
  throw new Error('AI 기능을 준비 중입니다')
}
