export { displayReleaseId, sourceMessages } from "virtual:display-source";
