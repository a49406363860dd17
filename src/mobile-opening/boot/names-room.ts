const ROOM_LINK = /[?&#](room|source|id|p|publication_id|marquil-share)=/;

/** Whether the page was opened for one room. A wrong guess costs only time. */
export const namesRoom = () => ROOM_LINK.test(location.search + location.hash);
