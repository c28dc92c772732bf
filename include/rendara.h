/* The whole interface of Rendara, for C and C++. */
#ifndef RENDARA_H
#define RENDARA_H

#include "rendara/base.h"
#include "rendara/curves.h"
#include "rendara/displaylist.h"
#include "rendara/frame.h"
#include "rendara/images.h"
#include "rendara/meshes.h"
#include "rendara/resources.h"
#include "rendara/shapes.h"
#include "rendara/solids.h"
#include "rendara/surfaces.h"
#include "rendara/text.h"
#include "rendara/view.h"
#include "rendara/window.h"

#endif
