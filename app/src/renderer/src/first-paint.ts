// Before the page is first drawn: the theme that the window had when it was last open.
const theme = localStorage.getItem('zm-theme')
document.documentElement.dataset.theme = theme === 'light' ? theme : 'dark'
