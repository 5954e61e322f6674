/** The style sheet of a widget family, which the bundler collects. */
declare module '*.css'
