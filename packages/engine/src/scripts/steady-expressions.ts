/**
 * All that an expression may be made of if its value is to change only with the tags that it names: reads of tags by a
 * literal name, constants, operators and functions without a memory. A slash counts as a division only after an
 * operand, so that neither a comment nor a pattern hides anything.
 */
const STEADY_PARTS = new RegExp(
  [
    /\s/,
    /\btags?(?:\.(?:read|quality))?\(\s*(?:"[^'"\\]+"|'[^'"\\]+')\s*\)/,
    /"[^"\\]*"|'[^'\\]*'/,
    /\b\d+(?:\.\d+)?\b/,
    /\b(?:true|false|null|undefined|NaN|Infinity)\b/,
    /\b(?:Number|String|Boolean|isNaN|isFinite|parseFloat|parseInt)\b/,
    /\bMath\.(?!random\b)\w+\b/,
    /\bvars\.\w+\b/,
    /\.(?:toFixed|toPrecision|toString|length|slice|includes|startsWith|endsWith|padStart|trim)\b/,
    /[-+*%<>=!&|^~?:,()]/,
    /(?<=[\w)'"]\s*)\/(?![/*])/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
)

/** Whether a change of the tags that it names is all that can change the expression's value. */
export function isSteady(expr: string): boolean {
  return expr.replace(STEADY_PARTS, '') === ''
}
