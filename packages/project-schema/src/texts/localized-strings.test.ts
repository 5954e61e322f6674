import { expect, test } from 'vitest'
import {
  alarmMessage,
  formatAlarmMessage,
  nextLanguage,
  projectLanguages,
  resolveLocalizedText,
  resolveString,
} from './localized-strings.ts'

const project = {
  settings: { locale: 'de', languages: ['en', 'de'] },
  strings: [
    { id: 'greet', values: { fr: 'Salut', en: 'Hello', de: '' } },
    { id: 'greet', values: { de: 'Zweiter' } },
    { id: 'only', values: { de: '', fr: 'Seul' } },
    { id: 'empty', values: { en: '' } },
    { id: 'Start', values: { en: 'Start', de: 'Los' } },
  ],
}

test.each<[string | undefined, string | undefined, string]>([
  ['string:greet', undefined, 'Hello'],
  ['string:greet', 'fr', 'Salut'],
  ['string:greet', 'constructor', 'Hello'],
  ['string:only', undefined, 'Seul'],
  ['string:empty', undefined, 'empty'],
  ['string:missing', undefined, 'missing'],
  ['string:Start', undefined, 'Los'],
  ['string:Start', ' ', 'Start'],
  ['string:1x', undefined, 'string:1x'],
  ['string:a b', undefined, 'string:a b'],
  ['string:', undefined, 'string:'],
  ['Plain', undefined, 'Plain'],
  [undefined, undefined, ''],
])('%s in language %s', (text, language, shown) => {
  expect(resolveString(project, text, language)).toBe(shown)
})

test('a fallback stands in only where the project has no text', () => {
  expect(resolveLocalizedText(project, { key: ' missing ', fallback: 'Begin' })).toBe('Begin')
  expect(resolveLocalizedText(project, { key: 'missing', fallback: '' })).toBe('missing')
  expect(resolveLocalizedText(project, { fallback: 'Begin' })).toBe('')
  // The translation is the very text of the id.
  expect(resolveLocalizedText(project, { key: 'Start', fallback: 'Begin' }, 'en')).toBe('Start')
})

test('languages of a project, and the way through them', () => {
  expect(projectLanguages({ settings: { languages: [' ', 'fr'] } })).toEqual(['fr'])
  expect(projectLanguages({ settings: { languages: [], locale: ' ' } })).toEqual(['en'])
  expect(projectLanguages(undefined)).toEqual(['en'])
  const next = (current: string) => nextLanguage(['en', 'de', 'fr'], current)
  expect([next('en'), next('fr'), next('it')]).toEqual(['de', 'en', 'en'])
  expect([nextLanguage([], ''), nextLanguage([], 'it')]).toEqual(['en', 'it'])
})

test('a message shows its value literally, everywhere', () => {
  expect(formatAlarmMessage('{value} of {max}: {value}', '$&')).toBe('$& of {max}: $&')
  expect(formatAlarmMessage('at {value} bar', null)).toBe('at  bar')
  expect(formatAlarmMessage('الغرفة: {value} °C', -18)).toBe('الغرفة: \u200e-18 °C')
})

test('so does a message that is translated only where it is read', () => {
  const strings = [{ id: 'hot', values: { de: 'Zu warm: {value} °C', fr: '{value} °C' } }]
  const alarm = { message: 'string:hot', value: 71.5 }
  expect(alarmMessage({ strings }, alarm, 'de')).toBe('Zu warm: 71.5 °C')
})
