import { lazy } from "react";

// Loaded when it is first opened.
export default lazy(() => import("./SkillHubView"));

declare module "../../navigation" {
  interface Views {
    skills: true;
  }
}
