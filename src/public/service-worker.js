/*
 * Browsers offer to install the page only when it has a worker that listens for requests. This one answers none
 * of them, so all go to the network. It also never takes over an open page (no skipWaiting, no clients.claim):
 * mobile browsers may reload the page then, in the middle of an upload.
 */
self.addEventListener('fetch', () => {});
