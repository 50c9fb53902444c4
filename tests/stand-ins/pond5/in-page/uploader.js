/* The uploader of My Uploads. It lives in the page: what it has not sent when the tab moves on never arrives. */
{
  const SLICES = 10;
  const files = [];
  const pause = (ms) => new Promise((done) => setTimeout(done, ms));
  window.uppyInstance = { getFiles: () => files };

  const send = async (entry) => {
    const { name, size, progress, data } = entry;
    const duration = name.startsWith('slow-') ? window.delays.slowUploadMs : window.delays.uploadMs;
    progress.uploadStarted = Date.now();
    for (let slice = 1; slice < SLICES; slice++) {
      await pause(duration / SLICES);
      progress.bytesUploaded = Math.floor((size * slice) / SLICES);
      progress.percentage = (100 * slice) / SLICES;
      if (name.startsWith('stall-') && slice === SLICES / 2) return;
    }
    try {
      const answer = await fetch(`/upload?${new URLSearchParams({ name })}`, { method: 'POST', body: data });
      if (!answer.ok) throw new Error((await answer.json()).error);
      Object.assign(progress, { bytesUploaded: size, percentage: 100, uploadComplete: true });
    } catch (error) {
      entry.error = error.message;
    }
  };

  const take = async ({ target }) => {
    const entries = [...target.files].map((data) => {
      const { name, size } = data;
      const progress = { bytesUploaded: 0, bytesTotal: size, percentage: 0, uploadComplete: false };
      return { name, size, meta: { name }, progress, data };
    });
    files.push(...entries);
    for (const entry of entries) await send(entry);
  };

  document.querySelector('button.js-uploadModal')?.addEventListener('click', async ({ target }) => {
    await pause(200);
    if (document.querySelector('.uppy-Dashboard')) return;
    target.insertAdjacentHTML('afterend', '<div class="uppy-Dashboard"><input type="file" multiple></div>');
    document.querySelector('.uppy-Dashboard input').onchange = take;
  });
}
